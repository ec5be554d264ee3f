/** Files that browsers show as pages. */
export const isHtmlPath = (path: string): boolean => /\.html?$/i.test(path);
