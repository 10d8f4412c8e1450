/**
 * Whether all that lies in a project's branch is its own: committed here, or on a branch of the remotes that the project
 * had when the user first let its programs run. Whoever may write there could change any branch. What came in another way,
 * as a stranger's pull request does, must start nothing unseen.
 */
import { execFile } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { promisify } from "node:util";
import type { ForeignCommits } from "../../src/lib/foreignCommits.ts";
import { createListeners } from "../../src/lib/listeners.ts";
import { OFFLINE_GIT } from "../../src/lib/offlineGit.ts";
import { createJsonFile } from "../../system/jsonFile.ts";
import { commonFolder, gitFolderIn } from "./gitFolders.ts";
import { realPlace, repositoryOf } from "./roots.ts";
import { commandEnvironment } from "./shell.ts";

const run = promisify(execFile);
const MOST_BYTES = 256 * 1024 * 1024;
const MOST_HEADS = 300;
const MOST_NAMED = 100;

interface Project {
  remotes: string[];
  /** Everything in their history is known. */
  commits: string[];
}
type Projects = Record<string, Project>;

const isProjects = (value: unknown): value is Projects =>
  typeof value === "object" && value !== null && !Array.isArray(value);

async function askGit(top: string, ...args: string[]): Promise<string[]> {
  const env = { ...commandEnvironment(), ...OFFLINE_GIT };
  const { stdout } = await run("git", ["-C", top, ...args], { cwd: "/", env, maxBuffer: MOST_BYTES });
  return stdout.split(/[\0\n]/).filter(Boolean);
}

/** What the branch consists of now, and what is being merged into it or put elsewhere. */
async function headsOf(top: string, records: string): Promise<string[]> {
  const waiting = ["MERGE_HEAD", "rebase-merge/orig-head", "rebase-apply/orig-head"]
    .map((name) => path.join(records, name))
    .filter(existsSync)
    .flatMap((file) => readFileSync(file, "utf8").trim().split("\n"));
  // Without a commit there is none that could be a stranger's.
  const head = await askGit(top, "rev-parse", "-q", "--verify", "HEAD^{commit}").catch(() => []);
  return [...head, ...waiting];
}

/** Where git keeps what are no branches of a remote: everybody's pull requests, for instance. */
async function placesOfOthers(top: string): Promise<string[]> {
  const settings = ["config", "-z", "--get-regexp", String.raw`^remote\..*\.fetch$`];
  // Without any, git answers with a failure.
  const lines = await askGit(top, ...settings).catch(() => []);
  return lines.flatMap((line) => {
    const [source = "", target = ""] = line.split(":");
    return target && !/^\+?refs\/heads\//.test(source) ? [target] : [];
  });
}

interface Origin {
  /** The commit that it was made of. */
  amends?: string;
  /** The former end of the branch that was rebased. */
  rebases?: string | undefined;
}

const MAKES_COMMIT = /^(commit|revert|cherry-pick|am)\b|\((pick|reword|edit|squash|fixup|merge|continue)\)$/;

/** git notes how each commit came to be the present one: made here, or only moved to. */
async function commitsMadeHere(top: string): Promise<Map<string, Origin>> {
  const format = "--format=%gD%x09%H%x09%gs";
  const look = ["log", "--no-show-signature", "-g", "--exclude=refs/remotes/*", "--all", format];
  const entries = (await askGit(top, ...look)).map((line) => {
    const [place = "", id = "", action = ""] = line.split("\t");
    return { name: place.replace(/@\{[^}]*\}$/, ""), id, action };
  });
  const logs = [...Map.groupBy(entries, ({ name }) => name)];
  const made = new Map<string, Origin>();
  /** By its new end, the former one of a branch that was rebased, which need not have been the present one. */
  const movedFrom = new Map<string, string>();
  for (const [name, log] of logs)
    for (const [index, { id, action }] of log.entries())
      if (name.startsWith("refs/heads/") && action.includes("(finish): "))
        movedFrom.set(id, log[index + 1]?.id ?? "");
  for (const [, log] of logs) {
    let former = "";
    let rebase: Origin | undefined;
    for (const { id, action } of log.toReversed()) {
      const [kind = "", what = ""] = action.split(/: (.*)/s);
      if (kind.endsWith("(start)")) rebase = { rebases: former };
      else if (/\((finish|abort)\)$/.test(kind)) {
        if (rebase && movedFrom.has(id)) rebase.rebases = movedFrom.get(id);
        rebase = undefined;
      }
      const isMade = /^merge made by /i.test(what) || (MAKES_COMMIT.test(kind) && what !== "fast-forward");
      const amended = kind.endsWith("(amend)") ? { amends: former } : {};
      if (isMade && !made.has(id)) made.set(id, rebase ?? amended);
      former = id;
    }
  }
  return made;
}

async function findForeign(top: string, heads: readonly string[], known: Project): Promise<string[]> {
  const others = (await placesOfOthers(top)).map((place) => `--exclude=${place}`);
  const branches = known.remotes.flatMap((name) => [...others, `--glob=refs/remotes/${name}/*`]);
  const listUnknown = (...tips: string[]) =>
    askGit(top, "rev-list", "--ignore-missing", ...tips, "--not", ...branches, ...known.commits);
  const unknown = await listUnknown(...heads);
  if (unknown.length === 0) return [];

  const made = await commitsMadeHere(top);
  const judged = new Map<string, Promise<boolean>>();
  const once = (question: string, judge: () => Promise<boolean>) => {
    const answer = judged.get(question) ?? judge();
    judged.set(question, answer);
    return answer;
  };
  // What the user makes of somebody else's commit stays theirs, however often.
  const isOwn = async (id: string): Promise<boolean> => {
    const origin = made.get(id);
    if (!origin) return false;
    const { amends, rebases } = origin;
    if (amends)
      return once(amends, async () => !(await listUnknown(amends)).includes(amends) || isOwn(amends));
    if (rebases) return once(`all of ${rebases}`, async () => areOwn(await listUnknown(rebases)));
    return true;
  };
  const areOwn = async (ids: readonly string[]) => (await Promise.all(ids.map(isOwn))).every(Boolean);
  const answers = await Promise.all(unknown.map(isOwn));
  return unknown.filter((_, index) => !answers[index]);
}

export class KnownCommits {
  readonly #file: ReturnType<typeof createJsonFile<Projects>>;
  readonly #found = createListeners<string>();
  /** Hears the top folder of each repository in which some were found. */
  readonly onFound = this.#found.add;

  constructor(file: string) {
    this.#file = createJsonFile<Projects>(file, { empty: () => ({}), isValid: isProjects, mode: 0o600 });
  }

  /** null where all is the project's own. At the first look whatever is there counts as such. */
  async findForeign(folder: string): Promise<ForeignCommits | null> {
    const top = repositoryOf(realPlace(folder));
    const records = gitFolderIn(top);
    if (!records) return null;
    const project = commonFolder(records.folder);
    const heads = await headsOf(top, records.folder);
    const [tip] = heads;
    if (!tip) return null;
    const known = (await this.#file.read())[project];
    if (known && heads.every((head) => known.commits.includes(head))) return null;
    // One that was made here gets its first remote later.
    const remotes = known?.remotes.length ? known.remotes : await askGit(top, "remote");
    const foreign = known ? await findForeign(top, heads, { ...known, remotes }) : [];
    if (foreign.length === 0) {
      // A remote may drop what it had, as a branch that was merged.
      await this.#add(project, heads, remotes);
      return null;
    }
    this.#found.notify(top);
    const named = foreign.slice(0, MOST_NAMED);
    const authors = await askGit(top, "log", "--no-show-signature", "--no-walk", "--format=%an", ...named);
    const holders = await askGit(
      top,
      "for-each-ref",
      `--contains=${tip}`,
      "--format=%(refname)",
      "refs/remotes",
    );
    const remote = (await askGit(top, "remote")).find(
      (name) => !remotes.includes(name) && holders.some((ref) => ref.startsWith(`refs/remotes/${name}/`)),
    );
    const [branch = ""] = await askGit(top, "branch", "--show-current");
    return { tip, branch, count: foreign.length, authors: [...new Set(authors)], ...(remote && { remote }) };
  }

  /** The user lets them run what they want. `remote`: whatever comes from there later as well. */
  async accept(folder: string, tip: string, remote?: string): Promise<void> {
    const records = gitFolderIn(repositoryOf(realPlace(folder)));
    if (records) await this.#add(commonFolder(records.folder), [tip], remote ? [remote] : []);
  }

  #add(project: string, heads: readonly string[], remotes: readonly string[]): Promise<void> {
    return this.#file.update((projects) => {
      const { remotes: present, commits } = projects[project] ?? { remotes: [], commits: [] };
      const next: Project = {
        remotes: [...new Set([...present, ...remotes])],
        commits: [...commits.filter((id) => !heads.includes(id)), ...heads].slice(-MOST_HEADS),
      };
      return { ...projects, [project]: next };
    });
  }
}
