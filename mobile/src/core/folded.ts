/** Texts that a reader takes for the same: upper and lower case, and the three signs that people type as an apostrophe. */
export const folded = (text: string): string => text.toLowerCase().replace(/['\u2019\u02BC]/g, "'");
