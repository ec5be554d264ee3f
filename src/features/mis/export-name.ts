/** The name of an exported file, without what some systems do not take. */
export const exportName = (name: string): string => name.replace(/[^\p{L}\p{M}\p{N}_.-]+/gu, '_');
