/** A table of words and phrases, parted by commas, as a pattern that finds any of them whole. */
export const anyOf = (table: string): RegExp => new RegExp(`\\b(?:${table.split(/,\s*/).join('|')})\\b`, 'i');
