/** Texts of files in other encodings than UTF-8: each is read and written in its own. */
import { likelyEncodings, NO_TEXT } from "../../src/lib/likelyEncodings.ts";
import { RequestError } from "../requestError.ts";

/** null for what isn't UTF-8. */
export function decodeText(bytes: Uint8Array): string | null {
  if (bytes.subarray(0, 8192).includes(0)) return null;
  try {
    return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    return null;
  }
}

/** By the file's real place: once the text has changed, or lost its last foreign letter, its bytes may tell another one. */
const known = new Map<string, string>();

/** Loaded with the first such file: their tables are large. */
const loadTables = async () => (await import("iconv-lite")).default;

/** null where writing it back wouldn't give the same bytes. */
async function decodeAs(encoding: string, bytes: Buffer): Promise<string | null> {
  const tables = await loadTables();
  if (!tables.encodingExists(encoding)) return null;
  const text = tables.decode(bytes, encoding, { stripBOM: false });
  return NO_TEXT.test(text) || !bytes.equals(tables.encode(text, encoding)) ? null : text;
}

async function decodeOther(file: string, bytes: Buffer): Promise<{ text: string; encoding: string } | null> {
  const last = known.get(file);
  for (const encoding of [...(last ? [last] : []), ...(await likelyEncodings(bytes))]) {
    const text = await decodeAs(encoding, bytes);
    if (text !== null) return { text, encoding };
  }
  return null;
}

/** The text of a file; null for what is none. */
export async function decodeFile(file: string, bytes: Buffer): Promise<string | null> {
  const text = decodeText(bytes);
  if (text !== null) {
    if (text.length < bytes.length) known.delete(file);
    return text;
  }
  const found = await decodeOther(file, bytes);
  if (found) known.set(file, found.encoding);
  return found?.text ?? null;
}

/** Another state of the file, or a part of it. */
export const decodeState = async (file: string, bytes: Buffer): Promise<string | null> =>
  decodeText(bytes) ?? (await decodeOther(file, bytes))?.text ?? null;

/** A text as it belongs into a file whose present one has been read. Refuses letters that its encoding lacks. */
export async function encodeFile(file: string, text: string, shown: string): Promise<Buffer> {
  const encoding = known.get(file);
  if (!encoding) return Buffer.from(text);
  const tables = await loadTables();
  const bytes = Buffer.from(tables.encode(text, encoding));
  const back = tables.decode(bytes, encoding, { stripBOM: false });
  if (back === text) return bytes;
  const lost = [...text].find(
    (letter) => tables.decode(tables.encode(letter, encoding), encoding) !== letter,
  );
  throw new RequestError(
    422,
    `${shown} is written in ${encoding}, which has no “${lost}”. Take that out, or convert the file to UTF-8 first.`,
  );
}
