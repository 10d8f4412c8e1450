/** Names that the user types one after the other. */
const split = (text: string, separator: RegExp) =>
  text
    .split(separator)
    .map((name) => name.trim())
    .filter(Boolean);

export const splitLogins = (text: string): string[] => split(text, /[\s,]+/);
/** A label may have blanks in it. */
export const splitLabels = (text: string): string[] => split(text, /[,\n]/);
