/** File names as git prints them in lines: the odd ones quoted like a string in C. */

const ESCAPES: Record<string, number> = { a: 7, b: 8, t: 9, n: 10, v: 11, f: 12, r: 13 };

/** `"\303\251.md"` → é.md; a name without quotes stays as it is, and one that isn't UTF-8 keeps them. */
export function unquotePath(text: string): string {
  const bytes = quotedBytes(text);
  try {
    return bytes ? new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes) : text;
  } catch {
    return text;
  }
}

/** The bytes of a name that `unquotePath` has left in its quotes; null for all others. */
export const oddBytes = (name: string): Uint8Array<ArrayBuffer> | null =>
  unquotePath(name) === name ? quotedBytes(name) : null;

/** What a file is called on the disk, by its name as `unquotePath` gives it. */
export const nameBytes = (name: string): Uint8Array<ArrayBuffer> =>
  oddBytes(name) ?? new TextEncoder().encode(name);

function quotedBytes(text: string): Uint8Array<ArrayBuffer> | null {
  if (!/^".*"$/s.test(text)) return null;
  const inner = new TextEncoder().encode(text.slice(1, -1));
  const bytes: number[] = [];
  for (let at = 0; at < inner.length; at++) {
    const byte = inner[at] as number;
    if (byte !== 0x5c) {
      bytes.push(byte);
      continue;
    }
    const octal = /^[0-7]{3}/.exec(String.fromCharCode(...inner.subarray(at + 1, at + 4)))?.[0];
    if (octal) {
      bytes.push(Number.parseInt(octal, 8));
      at += 3;
    } else {
      at++;
      bytes.push(ESCAPES[String.fromCharCode(inner[at] as number)] ?? (inner[at] as number));
    }
  }
  return Uint8Array.from(bytes);
}
