/** Services cut off what is too long; at a line end it hurts least. */
export function splitText(text: string, limit: number): string[] {
  const parts: string[] = [];
  let rest = text.trim();
  while (rest.length > limit) {
    const end = rest.lastIndexOf("\n", limit);
    // Not within a pair that makes one character.
    const cut = end > limit / 2 ? end : /[\uD800-\uDBFF]/.test(rest[limit - 1] ?? "") ? limit - 1 : limit;
    parts.push(rest.slice(0, cut));
    rest = rest.slice(cut).trimStart();
  }
  return [...parts, rest];
}
