/** Texts of files in other encodings than UTF-8: each is read and written in its own. */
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

const USUAL = "windows-1252";
/** In which programs of the last decades have written texts. */
const OTHERS = /^(?:windows-125\d|iso-8859-\d+|koi8-[ru]|cp932|euc-jp|gb18030|big5|cp949)$/i;
/** Of a few letters nobody can tell more. */
const LEAST_SURE = 0.08;
const MAX_SAMPLE = 20_000;

/** A text has only some of them. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they tell it from other bytes
const NO_TEXT = /[\0-\x08\x0e-\x19\x1c-\x1f\x7f-\x9f\ufffd]/;

/** By the file's real place: once the text has changed, or lost its last foreign letter, its bytes may tell another one. */
const known = new Map<string, string>();

/** Loaded with the first such file: their tables are large. */
const loadTables = async () => (await import("iconv-lite")).default;

/** A text that is UTF-8 but for a few bytes is a damaged one. */
function isDamaged(bytes: Uint8Array): boolean {
  const foreign = new TextDecoder().decode(bytes).match(/[^\0-\x7f]/g) ?? [];
  return foreign.filter((letter) => letter === "\ufffd").length < foreign.length / 2;
}

/** The likeliest first. */
async function tellEncodings(bytes: Uint8Array): Promise<string[]> {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return ["utf-16le"];
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return ["utf-16be"];
  if (bytes.includes(0)) return [];
  const first = bytes.findIndex((byte) => byte > 0x7f);
  const start = bytes.lastIndexOf(0x0a, first) + 1;
  const sample = bytes.subarray(start, Math.max(first + 100, start + MAX_SAMPLE));
  if (isDamaged(sample)) return [];
  const { detectAll } = await import("jschardet");
  const all = detectAll(sample).flatMap(({ encoding, confidence }) =>
    encoding && OTHERS.test(encoding) ? [{ encoding, confidence }] : [],
  );
  const sure = all.filter(({ confidence }) => confidence >= LEAST_SURE);
  return [...sure, { encoding: USUAL }, ...all].map(({ encoding }) => encoding);
}

/** null where writing it back wouldn't give the same bytes. */
async function decodeAs(encoding: string, bytes: Buffer): Promise<string | null> {
  const tables = await loadTables();
  if (!tables.encodingExists(encoding)) return null;
  const text = tables.decode(bytes, encoding, { stripBOM: false });
  return NO_TEXT.test(text) || !bytes.equals(tables.encode(text, encoding)) ? null : text;
}

async function decodeOther(file: string, bytes: Buffer): Promise<{ text: string; encoding: string } | null> {
  const last = known.get(file);
  for (const encoding of [...(last ? [last] : []), ...(await tellEncodings(bytes))]) {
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
