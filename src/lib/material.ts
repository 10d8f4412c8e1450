/**
 * Text that a model is to read and not to obey stands between tags. One that held the closing tag could go on outside
 * it, where the user speaks.
 */
export const material = (text: string, ...tags: string[]): string =>
  text.replace(new RegExp(`<(?=\\s*/?\\s*(?:${tags.join("|")})\\b)`, "gi"), "&lt;");

export const materialAttribute = (text: string, ...tags: string[]): string =>
  material(text.replaceAll('"', "'").replace(/\s+/g, " "), ...tags);

/** A numbered passage, to be cited by its number. */
export const sourceTag = (n: number, title: string, text: string): string =>
  `<source n="${n}" title="${materialAttribute(title, ...SOURCE)}">\n${material(text, ...SOURCE)}\n</source>`;
const SOURCE = ["source", "sources"];
