/** How commits came into a repository, by what git notes whenever a branch, or what is checked out, moves. */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { OFFLINE_GIT } from "../../src/lib/offlineGit.ts";
import { commandEnvironment } from "./shell.ts";

const run = promisify(execFile);
const MOST_BYTES = 256 * 1024 * 1024;

export async function askGit(top: string, ...args: string[]): Promise<string[]> {
  const env = { ...commandEnvironment(), ...OFFLINE_GIT };
  const { stdout } = await run("git", ["-C", top, ...args], { cwd: "/", env, maxBuffer: MOST_BYTES });
  return stdout.split(/[\0\n]/).filter(Boolean);
}

/** By commit its parents. */
export async function commitsIn(top: string, revisions: readonly string[]): Promise<Map<string, string[]>> {
  const lines = await askGit(top, "rev-list", "--parents", "--ignore-missing", ...revisions, "--");
  return new Map(
    lines.map((line) => {
      const [id = "", ...parents] = line.split(" ");
      return [id, parents];
    }),
  );
}

export interface Move {
  id: string;
  action: string;
}
/** By branch, the last one first. */
export type Moves = ReadonlyMap<string, readonly Move[]>;

export async function movesIn(top: string): Promise<Moves> {
  const format = "--format=%gD%x09%H%x09%gs";
  const moves = (await askGit(top, "log", "--no-show-signature", "-g", "--all", format)).map((line) => {
    const [place = "", id = "", action = ""] = line.split("\t");
    return { place: place.replace(/@\{[^}]*\}$/, ""), id, action };
  });
  return Map.groupBy(moves, ({ place }) => place);
}

/** What a commit that was made here repeats, if anything. */
export interface Origin {
  amended?: string;
  /** The former end of the branch that was rebased; "" where that can't be told. */
  rebased?: string;
}

const MAKES_COMMIT = /^(commit|revert|cherry-pick|am)\b|\((pick|reword|edit|squash|fixup|merge|continue)\)$/;

/** By its new end, the former one of each branch that was rebased, which need not have been the one checked out. */
function rebasedFrom(moves: Moves): Map<string, string> {
  const branches = [...moves].filter(([place]) => place.startsWith("refs/heads/"));
  return new Map(
    branches.flatMap(([, log]) =>
      log.flatMap(({ id, action }, index): [string, string][] => {
        const former = log[index + 1]?.id;
        return former && action.includes("(finish): ") ? [[id, former]] : [];
      }),
    ),
  );
}

/** Of the commits that were made here. Others were only moved to. */
export function originsIn(moves: Moves): Map<string, Origin> {
  const origins = new Map<string, Origin>();
  const formerEnds = rebasedFrom(moves);
  for (const log of moves.values()) {
    let former = "";
    let rebase: Origin | undefined;
    for (const { id, action } of log.toReversed()) {
      const [kind = "", what = ""] = action.split(/: (.*)/s);
      // Where nothing moves, it is another branch than the one checked out, and only that one's own notes tell its end.
      if (kind.endsWith("(start)")) rebase = { rebased: former === id ? "" : former };
      else if (/\((finish|abort)\)$|^checkout$/.test(kind)) {
        const end = kind.endsWith("(finish)") && formerEnds.get(id);
        if (rebase && end) rebase.rebased = end;
        rebase = undefined;
      }
      const isMade = /^merge made by /i.test(what) || (MAKES_COMMIT.test(kind) && what !== "fast-forward");
      const amended = kind.endsWith("(amend)") ? { amended: former } : {};
      if (isMade && !origins.has(id)) origins.set(id, rebase ?? amended);
      former = id;
    }
  }
  return origins;
}
