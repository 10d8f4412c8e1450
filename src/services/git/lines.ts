/** Splits at the first "|": names can't hold it, the rest may. */
export function splitAtBar(line: string): [string, string] {
  const bar = line.indexOf("|");
  return bar === -1 ? [line.trim(), ""] : [line.slice(0, bar).trim(), line.slice(bar + 1)];
}
