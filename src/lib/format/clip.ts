const characters = new Intl.Segmenter();
/** Longer than any sign that is made of several. */
const LONGEST_SIGN = 64;

/** The beginning of a text, at most so long, and no emoji cut in half. */
export function startOf(text: string, length: number): string {
  if (text.length <= length) return text;
  const near = Math.max(0, length - LONGEST_SIGN);
  const cut = characters.segment(text.slice(near, length + LONGEST_SIGN)).containing(length - near);
  return text.slice(0, near + (cut?.index ?? 0));
}

/** A text of at most `length`; of a longer one the first `kept` and "…". */
export const clip = (text: string, length: number, kept = length - 1): string =>
  text.length > length ? `${startOf(text, kept).trimEnd()}…` : text;

/** Clips the text and puts it on one line. */
export const clipLine = (text: string, length: number, kept?: number): string =>
  clip(text.replace(/\s+/g, " ").trim(), length, kept);
