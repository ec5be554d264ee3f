/** Which picture is shown in the editors' place. */
import { signal } from '@preact/signals';
import { uncoverDocumentView } from '../../workbench/page/places.ts';

/** Its path; empty while there is none. */
export const picture = signal('');
export const hidePicture = (): void => void (picture.value = '');

export function showPicture(path: string): void {
  uncoverDocumentView('picture');
  picture.value = path;
}
