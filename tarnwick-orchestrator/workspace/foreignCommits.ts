/**
 * Whether all that lies in a project's branch is its own: committed here, or on a branch of the remotes that the project
 * had when the user first let its programs run. Whoever may write there could change any branch. What came in another way,
 * as a stranger's pull request does, must start nothing unseen.
 */
import type { ForeignCommits } from "../../src/lib/foreignCommits.ts";
import { createListeners } from "../../src/lib/listeners.ts";
import { createJsonFile } from "../../system/jsonFile.ts";
import { askGit, type Commit, commitsIn, historyOf } from "./commitOrigins.ts";
import { ownCopiesAmong, strangersWorkAmong } from "./copiedCommits.ts";
import { commonFolder, gitFolderIn } from "./gitFolders.ts";
import { fetchedLast, isKnown, ownRevisions, type Project, readNote, remotesOf } from "./projectRemotes.ts";
import { realPlace, repositoryOf } from "./roots.ts";

const MOST_TIPS = 1000;
const MOST_NAMED = 100;

type Projects = Record<string, Project>;

const isProjects = (value: unknown): value is Projects =>
  typeof value === "object" && value !== null && !Array.isArray(value);

interface Tips {
  /** What the present branch consists of, and what is being merged into it, copied there or put elsewhere. */
  heads: string[];
  branches: string[];
}

async function tipsOf(top: string, records: string): Promise<Tips> {
  // Without a commit there is none that could be a stranger's.
  const lines = await askGit(top, "show-ref", "--head", "--heads").catch(() => []);
  const refs = lines.map((line) => line.split(" "));
  const named = (isHead: boolean) =>
    refs.flatMap(([id = "", name]) => ((name === "HEAD") === isHead ? [id] : []));
  const notes = ["MERGE_HEAD", "CHERRY_PICK_HEAD", "rebase-merge/orig-head", "rebase-apply/orig-head"];
  const waiting = notes.flatMap((name) => readNote(records, name).split("\n").filter(Boolean));
  const squashed = readNote(records, "SQUASH_MSG").matchAll(/^commit ([0-9a-f]{40,})$/gm);
  const heads = [...named(true), ...waiting, ...[...squashed].map(([, id = ""]) => id)];
  return { heads: [...new Set(heads)], branches: named(false) };
}

interface Judgement {
  /** The commits that came from outside. */
  foreign: Set<string>;
  /** Those that have such a one in their history, or are one. */
  holders: Set<string>;
  /** What isn't known to be the project's own by its place. */
  commits: ReadonlyMap<string, Commit>;
  squashed?: string[];
}

/** What a commit was made of: another one, or a whole branch. */
interface Source {
  commit?: string | undefined;
  branch?: string | undefined;
}

/** What the user makes of somebody else's commit stays theirs, however often. */
function spread({ foreign, holders, commits }: Judgement, sourceOf: (id: string) => Source): void {
  let found = -1;
  while (found !== holders.size) {
    found = holders.size;
    for (const [id, { parents }] of commits) {
      const { commit = "", branch = "" } = sourceOf(id);
      if (foreign.has(commit) || holders.has(branch)) foreign.add(id);
      if (foreign.has(id) || parents.some((parent) => holders.has(parent))) holders.add(id);
    }
  }
}

async function judge(
  top: string,
  records: string,
  { heads, branches }: Tips,
  known: Project,
): Promise<Judgement> {
  const history = await historyOf(top);
  const own = await ownRevisions(top, records, history.moves, known);
  const tips = [...heads, ...branches];
  if ((await commitsIn(top, [...tips, "--not", ...own])).size === 0)
    return { foreign: new Set(), holders: new Set(), commits: new Map() };

  const { origins } = history;
  const formers = [...origins.values()].flatMap(({ from }) => from ?? []);
  const fetched = fetchedLast(records).map(({ id }) => id);
  const commits = await commitsIn(top, [...tips, ...fetched, ...formers, "--not", ...own]);
  const unexplained = [...commits].filter(([id]) => {
    const origin = origins.get(id);
    return origin?.way !== "written" && !origin?.from;
  });
  const copies = await ownCopiesAmong(top, unexplained, history, own);
  const sourceOf = (id: string): Source => {
    const { way, from } = origins.get(id) ?? {};
    return way === "rebased" && from ? { branch: from } : { commit: from ?? copies.get(id) };
  };
  const strangers = unexplained.map(([id]) => id).filter((id) => !copies.has(id));
  const foreign = new Set([...strangers, ...(known.squashed ?? []).filter((id) => commits.has(id))]);
  const judgement: Judgement = { foreign, holders: new Set(), commits };
  spread(judgement, sourceOf);

  const isWritten = (id: string) => origins.get(id)?.way === "written" && !judgement.holders.has(id);
  const squashed = await strangersWorkAmong(top, [...commits.keys()].filter(isWritten), {
    commits: strangers,
    branches: [...branches, ...fetched].filter((id) => judgement.holders.has(id)),
  });
  for (const id of squashed) foreign.add(id);
  if (squashed.length > 0) spread(judgement, sourceOf);
  return { ...judgement, squashed };
}

/** Those of the foreign commits that the tips' history holds. */
function foreignBelow(tips: readonly string[], { foreign, holders, commits }: Judgement): string[] {
  const reached = new Set(tips.filter((id) => holders.has(id)));
  // What is added on the way is visited, too.
  for (const id of reached)
    for (const parent of commits.get(id)?.parents ?? []) if (holders.has(parent)) reached.add(parent);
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
      squashed: stored?.squashed ?? [],
      // One that was made here gets its first remote later.
      remotes: stored?.remotes.length ? stored.remotes : present.map(({ name }) => name),
    };
    const judgement = await judge(top, records.folder, { heads, branches }, known);
    const isOwn = (id: string) => !judgement.holders.has(id);
    for (const id of branches) if (!isOwn(id)) this.#others.add(`${project} ${id}`);
    await this.#add(project, {
      remotes: known.remotes,
      addresses: present.filter((remote) => isKnown(remote, known)).map(({ address }) => address),
      commits: [...branches, ...heads].filter(isOwn),
      squashed: judgement.squashed ?? [],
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

  #add(project: string, { remotes, addresses = [], commits, squashed = [] }: Project): Promise<void> {
    return this.#file.update((projects) => {
      const before = projects[project] ?? { remotes: [], commits: [] };
      const next: Project = {
        remotes: [...new Set([...before.remotes, ...remotes])],
        addresses: [...new Set([...(before.addresses ?? []), ...addresses])],
        squashed: [...new Set([...(before.squashed ?? []), ...squashed])].slice(-MOST_TIPS),
        commits: [...new Set([...before.commits.filter((id) => !commits.includes(id)), ...commits])].slice(
          -MOST_TIPS,
        ),
      };
      return { ...projects, [project]: next };
    });
  }
}
