/** Credentials in what is about to be pushed: programs that got them write them into files. */
import { writtenForms } from "../../tarnwick-orchestrator/secretForms.ts";
import { git } from "../hosted-git/git.ts";
import type { Sandbox } from "../sandbox/sandbox.ts";
import { failure } from "../shared/errors.ts";
import { searchOddTexts } from "./oddTexts.ts";
import type { RunSecret } from "./secrets.ts";
import { copyOf, RESULT } from "./source.ts";

const SEARCH_MS = 10 * 60_000;

const recordsIn = (text: string) => text.split("\0").filter(Boolean);

/** Shorter ones stand in others of their kind, too: "kind: Config". */
const SHORTEST_LINE = 16;
const formsOf = (secrets: readonly RunSecret[]) => writtenForms(secrets, SHORTEST_LINE);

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

/** Asks git about a run's copy of its repository. */
const reading =
  (runFolder: string, signal: AbortSignal) =>
  async (args: readonly string[], input?: string): Promise<string> => {
    const options = { answers: [0, 1], signal, timeoutMs: SEARCH_MS, ...(input !== undefined && { input }) };
    const { text, isCut } = await git(copyOf(runFolder), args, options);
    // What wasn't looked at may hold anything.
    if (isCut) throw failure(504, "Nothing was pushed: looking for credentials in it took too long.");
    return text;
  };
type Ask = ReturnType<typeof reading>;

/** By the input, since everybody on this computer sees a program's arguments. */
const search = (ask: Ask, wanted: readonly string[], options: readonly string[]) =>
  ask(["grep", "--text", "-F", "-f", "-", ...options], `${wanted.join("\n")}\n`);

/** A password such as "postgres" is no secret where it stands in the project's own examples, whole or in an address. */
async function withoutKnown(ask: Ask, forms: readonly string[], commits: readonly string[]) {
  const texts = commits.length > 0 ? [await search(ask, forms, ["-h", "--only-matching", ...commits])] : [];
  for (const commit of commits) texts.push(await ask(["ls-tree", "-r", "-z", "--name-only", commit]));
  return forms.filter((form) => !texts.some((text) => text.includes(form)));
}

/**
 * Which credentials for the setup stand in files that it has made, such as an ".npmrc": an agent can read them there. To be
 * asked while the sandbox has them anyway.
 */
export async function findLeftBySetup(
  { run, home, work, tmp }: Sandbox,
  secrets: readonly RunSecret[],
  signal: AbortSignal,
): Promise<string[]> {
  const isLeft = async (secret: RunSecret) => {
    const forms = formsOf([secret]);
    if (!secret.buildOnly || forms.length === 0) return false;
    const { code } = await run("grep", ["-rqsFf", "-", "--", home, work, tmp], {
      signal,
      onStart(write) {
        write(`${forms.join("\n")}\n`);
        write(null);
      },
    });
    // What couldn't be looked at may hold it.
    return code !== 1;
  };
  const left = await Promise.all(secrets.map(isLeft));
  return secrets.filter((_, index) => left[index]).map(({ name }) => name);
}

/**
 * What an agent isn't shown of the credentials that it can come by. What the project itself shows stays: the agent has to
 * read and change it. Those for the setup never come to where the agent is, not even for this, unless the setup itself has
 * left them there.
 */
export async function formsToHide(
  runFolder: string,
  secrets: readonly RunSecret[],
  { commit, leftBySetup }: { commit: string; leftBySetup: readonly string[] },
  signal: AbortSignal,
): Promise<string[]> {
  const forms = formsOf(secrets.filter(({ name, buildOnly }) => !buildOnly || leftBySetup.includes(name)));
  if (forms.length === 0) return [];
  return withoutKnown(reading(runFolder, signal), forms, [commit]).catch(() => {
    signal.throwIfAborted();
    // It would take too long to know.
    return forms;
  });
}

/** A credential and where it stands. */
export interface Leak {
  name: string;
  files: string[];
}

/** Where the new commits show a credential that the repository doesn't show anyway. */
export async function findCredentials(
  runFolder: string,
  secrets: readonly RunSecret[],
  signal: AbortSignal,
): Promise<Leak[]> {
  const forms = formsOf(secrets);
  if (forms.length === 0) return [];
  const copy = copyOf(runFolder);
  const ask = reading(runFolder, signal);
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
        for (const name of namesFrom(commit, await search(ask, wanted, among))) leaks.add(name);
        const texts = new Set(namesFrom(commit, await ask(["grep", "-I", "-e", "", ...among])));
        const others = names.filter((name) => !texts.has(name));
        for (const name of await searchOddTexts(copy, commit, others, shows, signal)) leaks.add(name);
      }
      for (const name of changed) if (shows(name)) leaks.add(name);
    }
    return [...leaks];
  };
  const known = lines.flatMap((line) => (line.startsWith("-") ? [line.slice(1).split(" ")[0] ?? ""] : []));
  if ((await find(forms)).length === 0) return [];
  const unknown = new Set(await withoutKnown(ask, forms, known));
  if ((await find([...unknown])).length === 0) return [];
  const leaks = new Map<string, string[]>();
  for (const secret of secrets) {
    const files = await find(formsOf([secret]).filter((form) => unknown.has(form)));
    if (files.length > 0) leaks.set(secret.name, [...new Set([...(leaks.get(secret.name) ?? []), ...files])]);
  }
  return [...leaks].map(([name, files]) => ({ name, files }));
}
