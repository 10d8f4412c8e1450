/** In which encodings a text may be written that isn't UTF-8. */

const USUAL = "windows-1252";
/** In which programs of the last decades have written texts. */
const OTHERS = /^(?:windows-125\d|iso-8859-\d+|koi8-[ru]|cp932|euc-jp|gb18030|big5|cp949)$/i;
/** Of a few letters nobody can tell more. */
const LEAST_SURE = 0.08;
const MAX_SAMPLE = 20_000;

/** A text has only some of them. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they tell it from other bytes
export const NO_TEXT = /[\0-\x08\x0e-\x19\x1c-\x1f\x7f-\x9f\ufffd]/;

/** A text that is UTF-8 but for a few bytes is a damaged one. */
function isDamaged(bytes: Uint8Array): boolean {
  const foreign = new TextDecoder().decode(bytes).match(/[^\0-\x7f]/g) ?? [];
  return foreign.filter((letter) => letter === "\ufffd").length < foreign.length / 2;
}

interface Likely {
  encoding: string;
  confidence: number;
}

/** What their letters speak for, the likeliest first. */
export async function detectEncodings(bytes: Uint8Array): Promise<Likely[]> {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return [{ encoding: "utf-16le", confidence: 1 }];
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return [{ encoding: "utf-16be", confidence: 1 }];
  if (bytes.includes(0)) return [];
  const first = bytes.findIndex((byte) => byte > 0x7f);
  const start = bytes.lastIndexOf(0x0a, first) + 1;
  const sample = bytes.subarray(start, Math.max(first + 100, start + MAX_SAMPLE));
  if (isDamaged(sample)) return [];
  const { detectAll } = await import("jschardet");
  const all = detectAll(sample).flatMap(({ encoding, confidence }) =>
    encoding && OTHERS.test(encoding) ? [{ encoding, confidence }] : [],
  );
  return [...all, { encoding: USUAL, confidence: 0 }];
}

/** The likeliest first. */
export async function likelyEncodings(bytes: Uint8Array): Promise<string[]> {
  const all = await detectEncodings(bytes);
  const sure = all.filter(({ confidence }) => confidence >= LEAST_SURE);
  const usual = all.filter(({ encoding }) => encoding === USUAL);
  return [...sure, ...usual, ...all].map(({ encoding }) => encoding);
}
