/** Credentials in what is about to be pushed: programs that got them write them into files. */
import { writtenForms } from "../../tarnwick-orchestrator/secretForms.ts";
import { git, splitRecords } from "../hosted-git/git.ts";
import type { Sandbox } from "../sandbox/sandbox.ts";
import { failure } from "../shared/errors.ts";
import type { RunSecret } from "./secrets.ts";
import { changedFiles, EMPTY_TREE, withFilesOf } from "./trees.ts";

const SEARCH_MS = 10 * 60_000;

/** Shorter ones stand in others of their kind, too: "kind: Config". */
const SHORTEST_LINE = 16;
const formsOf = (secrets: readonly RunSecret[]) => writtenForms(secrets, SHORTEST_LINE);

/** By the input, since everybody on this computer sees a program's arguments. */
async function search(
  copy: string,
  wanted: readonly string[],
  options: readonly string[],
  signal: AbortSignal,
): Promise<string> {
  if (wanted.length === 0) return "";
  const grep = ["grep", "--text", "-F", "-f", "-", "-z", ...options];
  const { text, isCut } = await git(copy, grep, {
    answers: [0, 1],
    input: `${wanted.join("\n")}\n`,
    timeoutMs: SEARCH_MS,
    signal,
  });
  // What wasn't looked at may hold anything.
  if (isCut) throw failure(504, "Nothing was pushed: looking for credentials in it took too long.");
  return text;
}

/** A password such as "postgres" is no secret where it stands in the project's own examples. */
async function withoutKnown(copy: string, forms: readonly string[], known: string, signal: AbortSignal) {
  const shown = await search(copy, forms, ["-h", "--only-matching", known], signal);
  return forms.filter((form) => !shown.includes(form));
}

/** A credential and where it stands. */
export interface Leak {
  name: string;
  files: string[];
}

/** Which files of `tree` show a credential that `known` doesn't show anyway. */
export async function findCredentials(
  copy: string,
  { known, tree }: { known: string; tree: string },
  secrets: readonly RunSecret[],
  signal: AbortSignal,
): Promise<Leak[]> {
  const changed = await withFilesOf(copy, EMPTY_TREE, tree, await changedFiles(copy, known, tree));
  const find = async (forms: readonly string[]) =>
    splitRecords(await search(copy, forms, ["--name-only", changed], signal));
  if ((await find(formsOf(secrets))).length === 0) return [];
  const unknown = new Set(await withoutKnown(copy, formsOf(secrets), known, signal));
  const leaks = new Map<string, string[]>();
  for (const secret of secrets) {
    const found = await find(formsOf([secret]).filter((form) => unknown.has(form)));
    const files = found.map((name) => name.slice(changed.length + 1));
    if (files.length > 0) leaks.set(secret.name, [...new Set([...(leaks.get(secret.name) ?? []), ...files])]);
  }
  return [...leaks].map(([name, files]) => ({ name, files }));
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
  copy: string,
  secrets: readonly RunSecret[],
  { known, leftBySetup }: { known: string; leftBySetup: readonly string[] },
  signal: AbortSignal,
): Promise<string[]> {
  const forms = formsOf(secrets.filter(({ name, buildOnly }) => !buildOnly || leftBySetup.includes(name)));
  return withoutKnown(copy, forms, known, signal).catch(() => {
    signal.throwIfAborted();
    // It would take too long to know.
    return forms;
  });
}
