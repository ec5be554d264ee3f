/** Addresses of repositories, as people paste them and as they may be shown. */

/** Takes user and password out of every web address in a text; of others only the password, as SSH needs the user. */
export const withoutCredentials = (text: string): string =>
  text
    .replace(/\b(https?:\/\/)[^\s/]*@/gi, '$1')
    .replace(/\b([a-z][a-z+.-]*:\/\/[^\s/:@]*):[^\s/]*@/gi, '$1@');
