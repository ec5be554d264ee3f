/** This moment as part of a file's name, in UTC: "2026-12-30T09-31-22". */
export const utcStamp = (): string => new Date().toISOString().slice(0, 19).replaceAll(':', '-');
