/** Texts that must fit where there is less room, without losing what counts. */

/** In less room, telling how much is missing would take more than it leaves. */
const LEAST_WITH_NOTE = 100;

/** Long outputs keep their beginning and end, where the news mostly stands. `whole` tells where the rest is. */
export function shorten(text: string, limit: number, whole = ""): string {
  if (text.length <= limit) return text;
  if (limit < LEAST_WITH_NOTE) return `${text.slice(0, Math.max(0, limit - 1))}…`;
  const head = Math.floor(limit * 0.4);
  const left = text.length - limit;
  return `${text.slice(0, head)}\n… ${left} characters left out${whole} …\n${text.slice(head - limit)}`;
}

/** Cuts the longest texts, and only those, until all fit together into so many characters. */
export function fitTogether(
  texts: readonly string[],
  characters: number,
  cut: (text: string, limit: number) => string = shorten,
): string[] {
  let left = characters;
  let limit = Number.POSITIVE_INFINITY;
  const lengths = texts.map(({ length }) => length).sort((a, b) => a - b);
  for (const [index, length] of lengths.entries()) {
    const share = left / (lengths.length - index);
    if (length > share) {
      limit = Math.floor(share);
      break;
    }
    left -= length;
  }
  return texts.map((text) => (text.length > limit ? cut(text, limit) : text));
}
