/**
 * Text of a file or a reply. Notepad and spreadsheets still write UTF-16, and old files the alphabet of their system.
 * `named`: the charset that the sender gives.
 */
export function decodeText(bytes: Uint8Array, named?: string): string {
  const [first, second] = bytes;
  if (first === 0xff && second === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  if (first === 0xfe && second === 0xff) return new TextDecoder("utf-16be").decode(bytes);
  for (const charset of [named, "utf-8"]) {
    try {
      if (charset) return new TextDecoder(charset, { fatal: true }).decode(bytes);
    } catch {
      // Unknown, or named wrongly.
    }
  }
  return new TextDecoder("windows-1252").decode(bytes);
}
