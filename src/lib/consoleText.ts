/**
 * What a page writes to its console, much as a browser shows it: JSON alone makes null of NaN, and nothing of a Map, an
 * Error or a Response. It runs in pages and is sent as text, so it stands alone.
 */
export function consoleText(values: readonly unknown[]): string {
  /** Stands before words that aren't a string of the page, and so get no quotes. */
  const BARE = "\u0001";

  /** For what JSON has no words for. */
  function wordsFor(value: unknown): string | null {
    if (typeof value === "bigint") return `${value}n`;
    if (typeof value === "function") return `function ${value.name}`;
    if (typeof value === "number") return Number.isFinite(value) ? null : String(value);
    if (value === undefined || typeof value === "symbol") return String(value);
    if (typeof value !== "object" || value === null) return null;
    if (value instanceof Error) return value.stack ?? String(value);
    const kind = Object.prototype.toString.call(value).slice("[object ".length, -1);
    if (kind === "RegExp") return String(value);
    if (kind.endsWith("Element")) return `<${(value as Element).localName}>`;
    if (/^(Map|Set|FormData|Headers|URLSearchParams)$/.test(kind))
      return `${kind} ${toText([...(value as Iterable<unknown>)])}`;
    if (/^(Object|Array)$/.test(kind) || Object.keys(value).length > 0) return null;
    // The browser's own objects inherit all that they hold.
    const held: Record<string, unknown> = {};
    for (const name in value) {
      const member: unknown = value[name as never];
      if (Object(member) !== member) held[name] = member;
    }
    return `${kind} ${toText(held)}`;
  }

  const toJson = (value: unknown, isDeep: boolean) =>
    JSON.stringify(value, (key, inner: unknown) => {
      const words = wordsFor(inner);
      if (words !== null) return BARE + words;
      return isDeep || key === "" || Object(inner) !== inner ? inner : `${BARE}{...}`;
    }).replace(/"\\u0001((?:[^"\\]|\\.)*)"/g, (_, words: string) => JSON.parse(`"${words}"`));

  function toText(value: unknown): string {
    if (typeof value === "string") return value;
    if (typeof value === "function") return String(value);
    try {
      return toJson(value, true);
    } catch {
      // The value holds itself, as whatever belongs to a tree of components does.
      try {
        return toJson(value, false);
      } catch {
        return Object.prototype.toString.call(value);
      }
    }
  }

  const [format, ...others] = values;
  if (typeof format !== "string" || others.length === 0) return values.map(toText).join(" ");
  const filled = format.replace(/%([sdifoOc%])/g, (sign, kind: string) => {
    if (kind === "%") return "%";
    if (others.length === 0) return sign;
    const value = others.shift();
    return kind === "c" ? "" : toText(value);
  });
  return [filled, ...others.map(toText)].join(" ");
}
