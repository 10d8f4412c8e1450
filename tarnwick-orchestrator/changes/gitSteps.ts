/** How git itself came from one commit to another in a folder, and what that made of the files. */
import path from "node:path";
import { merge } from "../../src/lib/merge.ts";
import { quietGit } from "../workspace/quietGit.ts";
import { type FileState, type MaybeState, stateBeside, stateInCommit, textOf } from "./fileState.ts";
import type { Merging } from "./workTree.ts";

/** More than one command makes. */
const MAX_STEPS = 1000;

/**
 * "commit": of what lay in the folder. "move": git wrote what others had committed, say for a pull or another branch.
 * "reset": git may have written it, or left the files as they were.
 */
type Kind = "commit" | "move" | "reset";

interface Step {
  kind: Kind;
  from: string;
  to: string;
}

export interface GitStep extends Step {
  /** Full paths of the files that differ. */
  files: Set<string>;
}

export interface GitPlace {
  head: string;
  merging?: Merging | undefined;
}

const kindOf = (entry: string): Kind =>
  /^commit(?: \((?:amend|initial)\))?: /.test(entry)
    ? "commit"
    : entry.startsWith("reset: ")
      ? "reset"
      : "move";

async function readSteps(folder: string, from: string, head: string): Promise<Step[]> {
  if (from === head) return [];
  const log = await quietGit(folder, ["log", "-g", "--format=%H %gs", `-${MAX_STEPS}`, "HEAD", "--"]);
  const entries = log.toString().trimEnd().split("\n");
  const steps: Step[] = [];
  let to = head;
  for (const [index, entry] of entries.entries()) {
    const before = entries[index + 1]?.split(" ", 1)[0] ?? "";
    if (before !== to) steps.unshift({ kind: kindOf(entry.slice(entry.indexOf(" ") + 1)), from: before, to });
    if (before === from) return steps;
    to = before;
  }
  // Not by any way that git has noted.
  return [{ kind: "move", from, to: head }];
}

/** Moves one after the other are one: a rebase takes commits away and brings them back. */
function joinMoves(steps: readonly Step[]): Step[] {
  const joined: Step[] = [];
  for (const step of steps) {
    const last = joined.at(-1);
    if (last?.kind === step.kind && step.kind !== "reset") last.to = step.to;
    else joined.push({ ...step });
  }
  return joined.filter(({ from, to }) => from !== to);
}

/** What git did in a folder between two looks, in its order. */
export async function gitStepsBetween(folder: string, before: GitPlace, after: GitPlace): Promise<GitStep[]> {
  const steps = await readSteps(folder, before.head, after.head);
  if (before.merging) steps.unshift({ kind: "move", from: before.merging.tree, to: before.head });
  if (after.merging) steps.push({ kind: "move", from: after.head, to: after.merging.tree });
  const joined = joinMoves(steps);
  if (joined.length === 0) return [];
  const empty = (await quietGit(folder, ["hash-object", "-t", "tree", "/dev/null"])).toString().trim();
  const flags = ["-r", "--relative", "--no-renames", "--ignore-submodules=all", "--name-only", "-z"];
  // Git has only noted there what both sides had.
  const inConflict = new Set([before, after].flatMap(({ merging }) => [...(merging?.conflicts ?? [])]));
  const told: GitStep[] = [];
  for (const step of joined) {
    const trees = [step.from || empty, step.to || empty];
    const names = (await quietGit(folder, ["diff-tree", ...flags, ...trees])).toString().split("\0");
    const files = names.filter(Boolean).map((name) => path.join(folder, name));
    told.push({ ...step, files: new Set(files.filter((file) => !inConflict.has(file))) });
  }
  return told;
}

function moved(state: FileState | null, from: FileState | null, to: FileState | null): MaybeState {
  if (state?.name === from?.name) return to;
  if (state?.name === to?.name) return state;
  const [now, old, next] = [state, from, to].map(textOf);
  if (typeof now !== "string" || typeof old !== "string" || typeof next !== "string") return undefined;
  const text = merge(old, next, now);
  return text === null ? undefined : stateBeside(Buffer.from(text), to ?? state);
}

export interface Brought {
  /** The file when git alone had changed it; undefined when that can't be told. */
  state: MaybeState;
  /** The last of the commits that git took it from. */
  commit: string | undefined;
}

/** What git wrote into a file with these steps, which was `start` before them and is `end` now. */
export async function broughtByGit(
  folder: string,
  file: string,
  steps: readonly GitStep[],
  start: MaybeState,
  end: MaybeState,
): Promise<Brought> {
  let [state, commit]: [MaybeState, string | undefined] = [start, undefined];
  for (const { kind, from, to } of steps) {
    if (state === undefined || end === undefined) return { state: undefined, commit };
    const read = (place: string) => stateInCommit(folder, place, file).catch(() => undefined);
    const [old, next] = [await read(from), await read(to)];
    if (old === undefined || next === undefined) return { state: undefined, commit };
    // A reset may have left the files as they were.
    if (kind === "reset" && next?.name !== end?.name) continue;
    state = moved(state, old, next);
    commit = to;
  }
  return { state, commit };
}
