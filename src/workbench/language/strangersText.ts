/**
 * Markdown of a stranger's for a hover: the editor would fetch its pictures from whatever server they name. The joiner,
 * which can't be seen, makes links of them.
 */
export const withoutPictures = (markdown: string): string => markdown.replaceAll("![", "!\u2060[");
