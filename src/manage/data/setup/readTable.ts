/**
 * Spreadsheets write in the alphabet of their country, and a short table rarely tells which one that is. What can be
 * read in several ways is asked: names would be stored as rubbish.
 */
import { detectEncodings, NO_TEXT } from "../../../lib/likelyEncodings.ts";

/** Those that spreadsheets save in, by the names that browsers know. */
const KNOWN_AS: Record<string, string> = { cp932: "shift_jis", cp949: "euc-kr" };
const OF_SPREADSHEETS = /^(?:utf-.*|windows-125\d|cp932|cp949|gb18030|big5)$/i;
/** The right one is never this much less likely than the first, unless there are only a few letters to tell by. */
const MUCH_LIKELIER = 3;
const FEW_LETTERS = 0.01;
/** Most of such tables are Western: at equal odds that reading comes first. */
const USUAL = "windows-1252";
const USUAL_ODDS = 2;
const MOST_SHOWN = 2;
const LONGEST = 30;

export interface Reading {
  /** All in which it reads like this, the likeliest first. */
  encodings: readonly string[];
  text: string;
  /** Some cells by which it differs from the others. */
  sample: string;
}

function decode(bytes: Uint8Array, encoding: string): string | undefined {
  try {
    const text = new TextDecoder(encoding, { fatal: true }).decode(bytes);
    return NO_TEXT.test(text) ? undefined : text;
  } catch {
    return undefined;
  }
}

/** All that it may mean, the likeliest first. */
async function readingsOf(bytes: Uint8Array): Promise<Reading[]> {
  const usual = decode(bytes, "utf-8");
  if (usual !== undefined) return [{ encodings: ["utf-8"], text: usual, sample: "" }];
  const fitting = (await detectEncodings(bytes)).flatMap(({ encoding: found, confidence }) => {
    const encoding = KNOWN_AS[found.toLowerCase()] ?? found.toLowerCase();
    const text = OF_SPREADSHEETS.test(found) ? decode(bytes, encoding) : undefined;
    return text === undefined ? [] : [{ encoding, text, confidence }];
  });
  const best = fitting[0]?.confidence ?? 0;
  const oddsOf = ({ encoding, confidence }: (typeof fitting)[number]) =>
    encoding === USUAL ? confidence * USUAL_ODDS : confidence;
  const likely = fitting
    .filter(({ confidence }) => best < FEW_LETTERS || confidence * MUCH_LIKELIER >= best)
    .sort((a, b) => oddsOf(b) - oddsOf(a));
  const different = [...Map.groupBy(likely, ({ text }) => text)];
  const cells = different.map(([text]) => text.split(/[\r\n,;\t]/));
  const telling = (cells[0] ?? [])
    .map((_, at) => ({ at, ways: new Set(cells.map((ones) => ones[at])).size }))
    .filter(({ ways }) => ways > 1)
    .sort((a, b) => b.ways - a.ways || a.at - b.at)
    .slice(0, MOST_SHOWN);
  return different.map(([text, same], index) => ({
    encodings: same.map(({ encoding }) => encoding),
    text,
    sample: telling.map(({ at }) => cells[index]?.[at]?.slice(0, LONGEST)).join(" · "),
  }));
}

/** `choose`: asked when there are several; undefined when none is right. */
export async function readTable(
  bytes: Uint8Array,
  choose: (readings: readonly Reading[]) => Promise<Reading | undefined>,
): Promise<string> {
  const readings = await readingsOf(bytes);
  const reading = readings.length > 1 ? await choose(readings) : readings[0];
  if (reading) return reading.text;
  throw new Error(
    "It can't be told in which encoding this file is written. Save it as UTF-8, then upload it again.",
  );
}
