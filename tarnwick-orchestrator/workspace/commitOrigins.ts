/** How commits came into a repository, by what git notes whenever a branch, or what is checked out, moves. */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { OFFLINE_GIT } from "../../src/lib/offlineGit.ts";
import { commandEnvironment } from "./shell.ts";

const run = promisify(execFile);
const MOST_BYTES = 256 * 1024 * 1024;

export async function readGit(
  top: string,
  args: readonly string[],
  encoding: BufferEncoding = "utf8",
): Promise<string> {
  const env = { ...commandEnvironment(), ...OFFLINE_GIT };
  return (await run("git", ["-C", top, ...args], { cwd: "/", env, maxBuffer: MOST_BYTES, encoding })).stdout;
}

export const askGit = async (top: string, ...args: string[]): Promise<string[]> =>
  (await readGit(top, args)).split(/[\0\n]/).filter(Boolean);

/** Who wrote a change, and when: all copies of it keep that. */
const AUTHORSHIP = "%at %ae %an";

export interface Commit {
  parents: readonly string[];
  authorship: string;
}

/** Parents come first. */
export async function commitsIn(top: string, revisions: readonly string[]): Promise<Map<string, Commit>> {
  const look = ["log", "--no-show-signature", "--ignore-missing", "--topo-order", "--reverse"];
  const lines = await askGit(top, ...look, `--format=%H%x09%P%x09${AUTHORSHIP}`, ...revisions, "--");
  return new Map(
    lines.map((line) => {
      const [id = "", parents = "", authorship = ""] = line.split("\t");
      return [id, { parents: parents.split(" "), authorship }];
    }),
  );
}

export interface Move {
  id: string;
  authorship: string;
  action: string;
}
/** By branch, the last one first. */
export type Moves = ReadonlyMap<string, readonly Move[]>;

async function movesIn(top: string): Promise<Moves> {
  const format = `--format=%gD%x09%H%x09${AUTHORSHIP}%x09%gs`;
  const moves = (await askGit(top, "log", "--no-show-signature", "-g", "--all", format)).map((line) => {
    const [place = "", id = "", authorship = "", action = ""] = line.split("\t");
    return { place: place.replace(/@\{[^}]*\}$/, ""), id, authorship, action };
  });
  return Map.groupBy(moves, ({ place }) => place);
}

export interface Origin {
  /** "adapted": a copy that didn't fit until the user changed it. */
  way: "written" | "copied" | "adapted" | "amended" | "rebased";
  /** The commit that was amended, or the former end of the branch that was rebased. */
  from?: string | undefined;
}

export interface History {
  moves: Moves;
  /** Of the commits that were made here. Others were only moved to. */
  origins: ReadonlyMap<string, Origin>;
}

const MAKES_COMMIT = /^(commit|revert|cherry-pick|am)\b|\((pick|reword|edit|squash|fixup|merge|continue)\)$/;

function originOf(kind: string, former: string): Origin {
  if (kind.endsWith("(amend)")) return { way: "amended", from: former };
  if (kind === "commit (cherry-pick)") return { way: "adapted" };
  return { way: /^(cherry-pick|am)\b/.test(kind) ? "copied" : "written" };
}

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

function originsIn(moves: Moves): Map<string, Origin> {
  const origins = new Map<string, Origin>();
  const formerEnds = rebasedFrom(moves);
  for (const log of moves.values()) {
    let former = "";
    let rebase: Origin | undefined;
    for (const { id, action } of log.toReversed()) {
      const [kind = "", what = ""] = action.split(/: (.*)/s);
      if (kind.endsWith("(start)")) rebase = { way: "rebased", from: former };
      else if (/\((finish|abort)\)$|^checkout$/.test(kind)) {
        // Without the branch nothing tells any more what it was.
        if (rebase && kind.endsWith("(finish)")) rebase.from = formerEnds.get(id);
        rebase = undefined;
      }
      const isMade = /^merge made by /i.test(what) || (MAKES_COMMIT.test(kind) && what !== "fast-forward");
      if (isMade && !origins.has(id)) origins.set(id, rebase ?? originOf(kind, former));
      former = id;
    }
  }
  return origins;
}

export async function historyOf(top: string): Promise<History> {
  const moves = await movesIn(top);
  return { moves, origins: originsIn(moves) };
}
