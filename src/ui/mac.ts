/** What is called otherwise on a Mac. */
export const isMac = /mac/i.test(navigator.platform);

/** A chord with the key that one presses there. Together with the backtick that would be the system's own chord. */
export const asPressed = (chord: string): string =>
  isMac ? chord.replace(/\bCtrl\+(?!(?:Shift\+)?`)/, 'Cmd+') : chord;
