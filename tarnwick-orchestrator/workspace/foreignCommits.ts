/**
 * Whether all that lies in a project's branch is its own: committed here, or on a branch of the remotes that the project
 * had when the user first let its programs run. Whoever may write there could change any branch. What came in another way,
 * as a stranger's pull request does, must start nothing unseen. What the user commits is the user's, also a copied fix.
 */
import { statSync } from "node:fs";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { ForeignCommits } from "../../src/lib/foreignCommits.ts";
import { createListeners } from "../../src/lib/listeners.ts";
import { createJsonFile } from "../../system/jsonFile.ts";
import { repositoryOf } from "../../system/repositoryOf.ts";
import { askGit, commitsIn, movesIn, originsIn } from "./commitOrigins.ts";
import { commonFolder, gitFolderIn } from "./gitFolders.ts";
import { isKnown, ownRevisions, type Project, type Remote, readNote, remotesOf } from "./projectRemotes.ts";
import { realPlace } from "./roots.ts";

const MOST_TIPS = 1000;
const MOST_NAMED = 100;

const POLL_MS = 100;
/** A large branch takes long to write. What is older was left by a git that was killed. */
const WRITING_MS = 10 * 60_000;
const NOTING_MS = 1000;

/**
 * git writes all files of a branch, then its index, and only then notes that another branch is there. Until the files
 * are written the index's lock is empty. A full one may stay for long: while a commit waits for its message.
 */
async function untilNoted(records: string): Promise<void> {
  const isNew = (name: string) => {
    const found = statSync(path.join(records, name), { throwIfNoEntry: false });
    return !!found && Math.abs(Date.now() - found.mtimeMs) < (found.size ? NOTING_MS : WRITING_MS);
  };
  while (isNew("index.lock") || isNew("index")) await delay(POLL_MS);
}

type Projects = Record<string, Project>;

const isProjects = (value: unknown): value is Projects =>
  typeof value === "object" && value !== null && !Array.isArray(value);

interface Tips {
  /** What the present branch consists of, and what is being merged into it or put elsewhere. */
  heads: string[];
  branches: string[];
}

async function tipsOf(top: string, records: string): Promise<Tips> {
  // Without a commit there is none that could be a stranger's.
  const lines = await askGit(top, "show-ref", "--head", "--heads").catch(() => []);
  const refs = lines.map((line) => line.split(" "));
  const named = (isHead: boolean) =>
    refs.flatMap(([id = "", name]) => ((name === "HEAD") === isHead ? [id] : []));
  const notes = ["MERGE_HEAD", "rebase-merge/orig-head", "rebase-apply/orig-head"];
  const waiting = notes.flatMap((name) => readNote(records, name).split("\n").filter(Boolean));
  return { heads: [...named(true), ...waiting], branches: named(false) };
}

interface Judgement {
  /** The commits that came from outside. */
  foreign: Set<string>;
  /** Those that have such a one in their history, or are one. */
  holders: Set<string>;
  /** With their parents, those that no remote of the project is known to have had. */
  commits: ReadonlyMap<string, string[]>;
}

async function judge(
  top: string,
  records: string,
  { heads, branches }: Tips,
  known: Project,
  remotes: readonly Remote[],
): Promise<Judgement> {
  const moves = await movesIn(top);
  const own = await ownRevisions(top, records, moves, known, remotes);
  const tips = [...heads, ...branches];
  const [foreign, holders] = [new Set<string>(), new Set<string>()];
  if ((await commitsIn(top, [...tips, "--not", ...own])).size === 0)
    return { foreign, holders, commits: new Map() };

  const origins = originsIn(moves);
  const formers = [...origins.values()].flatMap(({ amended, rebased }) => amended || rebased || []);
  const commits = await commitsIn(top, [...tips, ...formers, "--not", ...own]);
  for (let found = -1; found !== holders.size; ) {
    found = holders.size;
    for (const [id, parents] of commits) {
      const { amended = "", rebased } = origins.get(id) ?? { rebased: "" };
      // What is amended or put elsewhere stays theirs, however often.
      if (rebased === "" || holders.has(rebased ?? "") || foreign.has(amended)) foreign.add(id);
      if (foreign.has(id) || parents.some((parent) => holders.has(parent))) holders.add(id);
    }
  }
  return { foreign, holders, commits };
}

/** Those of the foreign commits that the tips' history holds. */
function foreignBelow(tips: readonly string[], { foreign, holders, commits }: Judgement): string[] {
  const reached = new Set(tips.filter((id) => holders.has(id)));
  // What is added on the way is visited, too.
  for (const id of reached)
    for (const parent of commits.get(id) ?? []) if (holders.has(parent)) reached.add(parent);
  return [...reached].filter((id) => foreign.has(id));
}

export class KnownCommits {
  readonly #file: ReturnType<typeof createJsonFile<Projects>>;
  readonly #found = createListeners<string>();
  /** Ends of branches that hold a stranger's commits, by the project's place. */
  readonly #others = new Set<string>();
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
    const { heads, branches } = await tipsOf(top, records.folder);
    const [tip] = heads;
    if (!tip) return null;
    const stored = (await this.#file.read())[project];
    // All branches: git forgets how they came once their worktree, or the remote's branch, is gone.
    const isKnownTip = (id: string) => stored?.commits.includes(id);
    if (
      heads.every(isKnownTip) &&
      branches.every((id) => isKnownTip(id) || this.#others.has(`${project} ${id}`))
    )
      return null;

    const present = await remotesOf(top);
    const known: Project = {
      commits: stored?.commits ?? heads,
      addresses: stored?.addresses ?? [],
      // One that was made here gets its first remote later.
      remotes: stored?.remotes.length ? stored.remotes : present.map(({ name }) => name),
    };
    const ownRemotes = present.filter((remote) => isKnown(remote, known));
    const judgement = await judge(top, records.folder, { heads, branches }, known, ownRemotes);
    const isOwn = (id: string) => !judgement.holders.has(id);
    for (const id of branches) if (!isOwn(id)) this.#others.add(`${project} ${id}`);
    await this.#add(project, {
      remotes: known.remotes,
      addresses: ownRemotes.map(({ address }) => address),
      commits: [...branches, ...heads].filter(isOwn),
    });
    const foreign = foreignBelow(heads, judgement);
    if (foreign.length === 0) return null;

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
    const remote = present.find(
      (other) =>
        !isKnown(other, known) && holders.some((ref) => ref.startsWith(`refs/remotes/${other.name}/`)),
    )?.name;
    const [branch = ""] = await askGit(top, "branch", "--show-current");
    return { tip, branch, count: foreign.length, authors: [...new Set(authors)], ...(remote && { remote }) };
  }

  /** For whoever hears of files as soon as they change. */
  async findForeignOnceNoted(folder: string): Promise<ForeignCommits | null> {
    const records = gitFolderIn(repositoryOf(realPlace(folder)));
    if (records) await untilNoted(records.folder);
    return this.findForeign(folder);
  }

  /** The user lets them run what they want. `remote`: whatever comes from there later as well. */
  async accept(folder: string, tip: string, remote?: string): Promise<void> {
    const top = repositoryOf(realPlace(folder));
    const records = gitFolderIn(top);
    if (!records) return;
    const { heads } = await tipsOf(top, records.folder);
    // What is being merged was meant as well.
    const commits = heads[0] === tip ? heads : [tip];
    await this.#add(commonFolder(records.folder), { commits, remotes: remote ? [remote] : [] });
  }

  #add(project: string, { remotes, addresses = [], commits }: Project): Promise<void> {
    return this.#file.update((projects) => {
      const before = projects[project] ?? { remotes: [], commits: [] };
      const next: Project = {
        remotes: [...new Set([...before.remotes, ...remotes])],
        addresses: [...new Set([...(before.addresses ?? []), ...addresses])],
        commits: [...new Set([...before.commits.filter((id) => !commits.includes(id)), ...commits])].slice(
          -MOST_TIPS,
        ),
      };
      return { ...projects, [project]: next };
    });
  }
}
