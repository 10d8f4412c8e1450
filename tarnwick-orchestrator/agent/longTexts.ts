import { createHash } from "node:crypto";
import { mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { shorten } from "../../src/lib/shorten.ts";

/**
 * Where agents find the kept texts. It names no computer's folder: a copied conversation has them too, and the texts
 * name each other.
 */
export const KEPT_TEXTS = "/conversation";
/** Agents see no more of a file's line. */
export const LONGEST_LINE = 2000;
/** In less room, the name of the file would take most of it. */
const LEAST_WITH_NAME = 250;

/** Shortens a text to about so many characters. */
export type Cut = (text: string, limit: number) => string;

export interface LongTexts {
  folder: string;
  /** Writes a text into a file of the conversation, and gives the name by which agents can read it. */
  keep: (text: string) => string;
  /** Where something is left out, the text names the file that holds all of it. */
  cut: Cut;
}

export const textsFolder = (session: string): string => path.join(session, "texts");

/** Of a longer line, a search shows the beginning. */
const PIECES = /.{400}(?=.)/gsu;

/** Nothing of a long line is out of reach, and a log with zero bytes still passes for a text. */
const readable = (text: string): string =>
  text
    .replaceAll("\0", " ")
    .split("\n")
    .map((line) => (line.length > LONGEST_LINE ? line.replace(PIECES, "$&\n") : line))
    .join("\n");

const WHERE = "; grep and read_file find all of it in ";
/** What `shorten` leaves in a text for the rest of it. */
const NOTE = new RegExp(`\\n… \\d+ characters left out${WHERE}${KEPT_TEXTS}/(\\w+\\.txt) …\\n`);

/** Without what `readable` changes. */
const bare = (text: string): string => text.replaceAll(/[\0 \n]/g, "");

/** The texts of a conversation that its requests can't hold whole. */
export function longTexts(session: string): LongTexts {
  const folder = textsFolder(session);
  const keep = (text: string): string => {
    const name = `${createHash("sha256").update(text).digest("hex").slice(0, 12)}.txt`;
    const file = path.join(folder, name);
    if (!statSync(file, { throwIfNoEntry: false })) {
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      writeFileSync(`${file}.new`, readable(text), { mode: 0o600 });
      renameSync(`${file}.new`, file);
    }
    return `${KEPT_TEXTS}/${name}`;
  };
  /** What a text was before it was shortened: the file that it names, if that begins and ends as the text does. */
  const wholeOf = (text: string): { all: string; name: string } | null => {
    const [note, name = ""] = NOTE.exec(text) ?? [];
    const file = path.join(folder, name);
    if (!note || !statSync(file, { throwIfNoEntry: false })) return null;
    const all = readFileSync(file, "utf8");
    const at = text.indexOf(note);
    const compared = bare(all);
    const isSame =
      compared.startsWith(bare(text.slice(0, at))) && compared.endsWith(bare(text.slice(at + note.length)));
    return isSame ? { all, name: `${KEPT_TEXTS}/${name}` } : null;
  };
  const cut: Cut = (text, limit) => {
    if (text.length <= limit || limit < LEAST_WITH_NAME) return shorten(text, limit);
    const { all, name } = wholeOf(text) ?? { all: text, name: keep(text) };
    const where = `${WHERE}${name}`;
    return shorten(all, limit - where.length, where);
  };
  return { folder, keep, cut };
}
