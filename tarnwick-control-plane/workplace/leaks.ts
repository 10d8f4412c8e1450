/** Credentials in what is about to be pushed: programs that got them write them into files. */
import { git } from "../hosted-git/git.ts";
import { failure } from "../shared/errors.ts";
import { searchOddTexts } from "./oddTexts.ts";
import { inBase64, type RunSecret, tellingWords, writtenForms } from "./secrets.ts";
import { copyOf, RESULT } from "./source.ts";

const SEARCH_MS = 10 * 60_000;

const recordsIn = (text: string) => text.split("\0").filter(Boolean);

/** With which every key of its kind begins. */
const HEAD_OF_ALL_KEYS = /^b3BlbnNzaC1rZXktdjE/;

/** The lines of a whole file, such as a key or a configuration, that aren't the same in every file of its kind. */
function tellingLines({ value }: RunSecret): string[] {
  const lines = value.trim().split("\n");
  if (lines.length === 1) return lines;
  return lines.filter((line) => {
    const isRandom = line.match(/[a-z\d]{7,}/gi)?.some((part) => /\d/.test(part));
    return (isRandom || /pass|secret/i.test(line)) && !HEAD_OF_ALL_KEYS.test(line.trim());
  });
}

/** Many keep all their settings as credentials, such as "production" and "us-east-1". Passwords like to end in a year. */
const PLAIN_WORDS = /^(?!.*(pass|secret))(?=.{1,15}$)[a-z]+([-_.:/ ]+([a-z]+|\d{1,2})|:\d+)*$/i;
/** Without a password or a key. */
const PLAIN_ADDRESSES = [
  /^\w+:\/\/[\w.-]+(:\d+)?(\/(v?\d{1,4}|[a-z-]{1,15}))*\/?$/i,
  /^\d{1,3}(\.\d{1,3}){3}(:\d+)?$/,
  /^[\w.+-]+@[\w-]+(\.[\w-]+)+$/,
];
const NAMES_SECRET = /pass|pwd|secret|token|key|auth(?!or)|cred/i;
/** What a name is about stands at its end: AUTH_URL is an address, whatever that serves. */
const NAMES_SETTING =
  /(^|_)(ur[li]|issuer|audience|realm|hosts?|domain|port|region|zone|bucket|env|dir|path|file|home|name|user|from|(?<!(key|secret)_)id|level|mode|model|module|type|provider|driver|algorithm|ttl|prefix|header|locale|options)$/i;

function isSetting({ name, value, buildOnly }: RunSecret): boolean {
  const isNamed = NAMES_SETTING.test(name);
  if (NAMES_SECRET.test(name) && !isNamed) return false;
  // Whoever keeps a word from the agent has said that it is secret.
  const plain = buildOnly ? PLAIN_ADDRESSES : [PLAIN_WORDS, ...PLAIN_ADDRESSES];
  const isPlain = value.split(",").every((part) => plain.some((pattern) => pattern.test(part)));
  // Any part of an address may be what opens it.
  return isPlain || (isNamed && !value.includes("://") && tellingWords({ value }).length === 0);
}

/** Programs break long texts in Base64 into lines: of two parts beside each other, one stays whole. */
function partsOf(text: string): string[] {
  // Shorter ones would be found in everything.
  const shortest = 8;
  if (text.length <= shortest) return [];
  const end = text.slice(-32);
  const length = Math.max(shortest, Math.floor(end.length / 2));
  return [end.slice(0, length), end.slice(-length)];
}

function formsOf(secrets: readonly RunSecret[]): string[] {
  const lines = secrets.flatMap(tellingLines);
  const words = secrets.flatMap(tellingWords);
  const parts = [...lines, ...words].flatMap(partsOf).flatMap(inBase64);
  return [...new Set([...writtenForms([...lines, ...words].map((value) => ({ value }))), ...parts])];
}

/** All of them as arguments would be too many for one call where a whole library is new. */
function inPortions(names: readonly string[]): string[][] {
  const portions: string[][] = [];
  let room = 0;
  for (const name of names) {
    if (room < name.length) {
      portions.push([]);
      room = 100_000;
    }
    portions.at(-1)?.push(name);
    room -= name.length + 1;
  }
  return portions;
}

export interface Leaks {
  files: string[];
  /** Names of the credentials that stand in them. */
  shown: string[];
}

/** Where the new commits show a credential that the repository doesn't show anyway. */
export async function findCredentials(
  runFolder: string,
  given: readonly RunSecret[],
  signal: AbortSignal,
): Promise<Leaks> {
  const secrets = given.filter((secret) => !isSetting(secret));
  const forms = formsOf(secrets);
  if (forms.length === 0) return { files: [], shown: [] };
  const copy = copyOf(runFolder);
  const ask = async (args: readonly string[], input?: string) => {
    const options = { answers: [0, 1], signal, timeoutMs: SEARCH_MS, ...(input !== undefined && { input }) };
    const { text, isCut } = await git(copy, args, options);
    // What wasn't looked at may hold anything.
    if (isCut) throw failure(504, "Nothing was pushed: looking for credentials in it took too long.");
    return text;
  };
  // By the input, since everybody on this computer sees a program's arguments.
  const search = (wanted: readonly string[], options: readonly string[]) =>
    ask(["grep", "--text", "-F", "-f", "-", ...options], `${wanted.join("\n")}\n`);
  const namesFrom = (commit: string, found: string) =>
    recordsIn(found).map((name) => name.slice(commit.length + 1));

  const commits = await ask(["rev-list", "--parents", "--boundary", RESULT, "--not", "--branches"]);
  const lines = commits.split("\n").filter(Boolean);
  const find = async (wanted: readonly string[]) => {
    const leaks = new Set<string>();
    const shows = (text: string) => wanted.some((form) => text.includes(form));
    for (const line of wanted.length > 0 ? lines : []) {
      if (line.startsWith("-")) continue;
      const [commit = "", before] = line.split(" ");
      if (shows(await ask(["log", "-1", "--format=%B", commit]))) leaks.add("a commit's message");
      const list = ["diff-tree", "-r", "-z", "--root", "--no-commit-id", "--name-only", "--diff-filter=d"];
      const changed = recordsIn(await ask([...list, ...(before ? [before] : []), commit]));
      for (const names of inPortions(changed)) {
        const among = ["-z", "--name-only", commit, "--", ...names];
        for (const name of namesFrom(commit, await search(wanted, among))) leaks.add(name);
        const texts = new Set(namesFrom(commit, await ask(["grep", "-I", "-e", "", ...among])));
        const others = names.filter((name) => !texts.has(name));
        for (const name of await searchOddTexts(copy, commit, others, shows, signal)) leaks.add(name);
      }
      for (const name of changed) if (shows(name)) leaks.add(name);
    }
    return [...leaks];
  };
  const known = lines.flatMap((line) => (line.startsWith("-") ? [line.slice(1).split(" ")[0] ?? ""] : []));
  let files = await find(forms);
  let secretForms = forms;
  if (files.length > 0 && known.length > 0) {
    // A password such as "postgres" is no secret where it stands in the project's own examples, whole or in an address.
    const texts = (await search(forms, ["-h", "--only-matching", ...known])).split("\n");
    secretForms = forms.filter((form) => !texts.some((text) => text.includes(form)));
    files = await find(secretForms);
  }
  const shown = new Set<string>();
  for (const secret of files.length > 0 ? secrets : []) {
    const own = new Set(formsOf([secret]));
    if ((await find(secretForms.filter((form) => own.has(form)))).length > 0) shown.add(secret.name);
  }
  return { files, shown: [...shown] };
}
