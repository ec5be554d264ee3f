/** A file's content as text that can be sent or shown. The engine's own encoder does not stop the page. */
export const readAsDataUrl = (file: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });

/** What follows the head of a data URL: plain base64. */
export const base64Of = (dataUrl: string): string =>
  dataUrl.slice(dataUrl.indexOf(',') + 1 || dataUrl.length);
