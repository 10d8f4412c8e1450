const QUOTED = /^"([^"]*)"(?=\s|$)|^'([^']*)'(?=\s|$)/;

/** What the user typed as so many values: a word or a quotation each, and the last one takes the rest. */
export function typedWords(text: string, count: number): string[] {
  const words: string[] = [];
  let rest = text.trim();
  while (rest && words.length < count) {
    const [written, double, single] = QUOTED.exec(rest) ?? /^\S+/.exec(rest) ?? [""];
    const isLast = words.length === count - 1 && written.length < rest.length;
    words.push(isLast ? rest : (double ?? single ?? written));
    rest = isLast ? "" : rest.slice(written.length).trim();
  }
  return words;
}
