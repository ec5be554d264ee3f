/**
 * Runs something once the page has drawn what was just changed, and before the next key arrives: that one is meant for
 * what shows then.
 */
export const onceDrawn = (run: () => void): void => queueMicrotask(run);
