/**
 * The way of a run's work: files → own work → on top of what others have → branch → open pull request. Only `Work` is
 * kept; all else is asked again, so that a crash, a stop, a merge and an outage lead on the same way.
 */

import { commonCommit } from "../hosted-git/comparison.ts";
import { type Environment, git, gitLine, splitRecords } from "../hosted-git/git.ts";
import { failure } from "../shared/errors.ts";
import { findCredentials, type Leak } from "../workplace/credentials.ts";
import { comeBack, layOut, type Picture, type Scene, takePicture } from "../workplace/pictures.ts";
import type { RunSecret } from "../workplace/secrets.ts";
import {
  commitAt,
  copyOf,
  fetchBranch,
  newestDefaultBranch,
  pushCommits,
  RefusedPush,
  type Source,
} from "../workplace/source.ts";
import { withPublicLinks } from "../workplace/submodules.ts";
import { commitTree, contains, join, linksIn, treeOf, withFilesOf } from "../workplace/trees.ts";
import type { PullState } from "./pullNews.ts";

/** Commits lie in the copy of the repository. */
export interface Work {
  /** That the run commits to. */
  branch: string;
  /** That this is to be merged into. */
  target: string;
  /** The newest commit that others have, too. */
  known: string;
  /** The files as they were when the agent began, on top of `known`: with what the setup has changed. */
  found: string;
  /** The address of the branch's pull request. */
  pull?: string | undefined;
  /** Branches before this one, which are merged. */
  earlier?: number;
  /** What the first two are once the push has arrived that was begun last. */
  sent?: Pick<Work, "known" | "found"> | undefined;
  /** The host takes no new branch of this name: the one that the agent stands on counts. */
  isRefused?: boolean;
}

/** A run as its delivery sees it. */
export interface Sender {
  scene: Scene;
  work(): Work;
  save(changes: Partial<Work>): void;
  openSource(): Promise<Source>;
  readPull(address: string): Promise<PullState>;
  /** For the branch after so many. */
  nameBranch(earlier: number): string;
  /** False: it commits to a branch of others. */
  hasOwnBranch: boolean;
  author: Environment;
  /** That must not be shown. */
  secrets: readonly RunSecret[];
  /** Leaves them out. */
  hide(text: string): string;
  onPushed(branch: string): void;
  /** Names of files that the agent has written with its tools, from the repository on. */
  listWritten(): string[];
  /** Files in which the agent has to make one version of two. */
  conflicts: readonly string[];
  noteConflicts(files: readonly string[]): void;
}

/** What the agent has to see to first. */
export type Problem =
  /** `areLeft`: others have done nothing new there. */
  | { kind: "conflicts"; files: string[]; areLeft?: true }
  | { kind: "credentials"; leaks: Leak[] }
  | { kind: "refused"; reason: string; isNewBranch: boolean };

const MOST_TRIES = 5;
const SETUP = "What the environment's setup has changed";

interface Place extends Pick<Work, "branch" | "target" | "earlier" | "pull"> {
  /** The newest commit there. */
  tip: string;
  /** What others had of the run's work when they went on from it. */
  had: string;
}

/** The branch that a pull request is for. Where that is gone, its commits went into the default one, or belong there. */
async function findTarget(
  source: Source,
  { folder, signal }: Scene,
  wanted: string,
): Promise<{ branch: string; tip: string } | null> {
  const find = async (branch: string) => {
    const tip = branch && (await fetchBranch(source, folder, branch, signal));
    return tip ? { branch, tip } : null;
  };
  return (await find(wanted)) ?? find(await newestDefaultBranch(source, signal));
}

/** Whether a branch has all that a commit brings, be it as another one, as after a squash merge. */
async function holds(copy: string, tip: string | null, commit: string): Promise<boolean> {
  const base = tip && (await commonCommit(copy, tip, commit).catch(() => null));
  if (!base || base === commit) return Boolean(base);
  const { tree, conflicts } = await join(copy, { base, ours: tip, theirs: commit });
  return conflicts.length === 0 && tree === (await treeOf(copy, tip));
}

/** Where the work belongs now: on its branch, or on a new one once that is merged. */
export async function findPlace(run: Sender): Promise<Place> {
  const { folder, signal } = run.scene;
  const copy = copyOf(folder);
  const source = await run.openSource();
  const { branch, pull: address, sent, ...before } = run.work();
  const pull = address ? await run.readPull(address) : null;
  const tip = await fetchBranch(source, folder, branch, signal);
  const target = await findTarget(source, run.scene, pull?.target ?? before.target);
  const over = target?.tip ?? null;
  if (sent) {
    const places = [tip, pull?.commit ?? null, over];
    const arrived = await Promise.all(places.map((place) => holds(copy, place, sent.known)));
    run.save({ ...(arrived.includes(true) && sent), sent: undefined });
  }
  const { known, earlier = 0 } = run.work();
  // By hand where there are no pull requests. What was never pushed can't have been merged.
  const isMerged = pull
    ? pull.state === "merged"
    : run.hasOwnBranch &&
      (tip !== null || !(await contains(copy, over, known))) &&
      (await holds(copy, over, tip ?? known));
  if (!isMerged || !target)
    return {
      branch,
      target: target?.branch ?? before.target,
      pull: address,
      earlier,
      tip: tip ?? known,
      had: known,
    };
  const merged = pull?.commit ?? tip ?? known;
  return {
    branch: run.nameBranch(earlier + 1),
    target: target.branch,
    pull: undefined,
    earlier: earlier + 1,
    tip: target.tip,
    // What was pushed since is still the run's own.
    had: (await contains(copy, known, merged)) ? merged : known,
  };
}

/** A commit of these files, for the agent to stand on. */
async function beginAt(
  copy: string,
  known: string,
  tree: string,
  merged: readonly string[] = [],
): Promise<string> {
  const isClean = merged.length === 0 && tree === (await treeOf(copy, known));
  return isClean ? known : commitTree(copy, tree, [known, ...merged], SETUP);
}

/** What the agent has changed since it began, done to what others know. Of what the setup has changed, too, its file counts. */
export async function ownWork(
  copy: string,
  { known, found }: Pick<Work, "known" | "found">,
  files: string,
): Promise<string> {
  return (await join(copy, { base: found, ours: known, theirs: files }, "theirs")).tree;
}

/** Commits of others that the agent has taken in by itself. */
async function mergedBy(copy: string, heads: readonly string[], known: string): Promise<string[]> {
  const merged = new Set<string>();
  for (const head of heads) {
    const list = ["rev-list", "--boundary", head, "--not", "--branches"];
    const { code, text: own } = await git(copy, list, { answers: [0, 128] });
    // One that wasn't handed out is nobody else's.
    if (code !== 0) continue;
    const ends = own ? [...own.matchAll(/^-(.+)/gm)].map(([, commit = ""]) => commit) : [head];
    for (const end of ends) if (!(await contains(copy, known, end))) merged.add(end);
  }
  if (merged.size === 0) return [];
  const independent = await gitLine(copy, ["merge-base", "--independent", ...merged], { answers: [0, 128] });
  return independent.split("\n").filter(Boolean);
}

interface CaughtUp {
  /** The run's work on top of `known`. */
  tree: string;
  /** The files as they lie there now. */
  files: string;
  merged: string[];
  conflicts: string[];
}

/**
 * Takes in what others have done where the work belongs now. `mayAsk`: the files may hold two versions of something, of which
 * the agent makes one.
 */
export async function catchUp(run: Sender, picture: Picture, mayAsk: boolean): Promise<CaughtUp> {
  const { scene } = run;
  const copy = copyOf(scene.folder);
  const { found: before } = run.work();
  const { tip, had, ...place } = await findPlace(run);
  const { known, found, branch } = run.work();
  const own = await withPublicLinks(scene.folder, known, await ownWork(copy, { known, found }, picture.tree));
  const merged = await mergedBy(copy, picture.heads, known);
  if (tip === known && place.branch === branch) {
    // A push from before a crash has arrived, and the agent's git doesn't know it.
    if (found !== before) await layOut(scene, { files: picture.tree, found, branch, own: picture.tree });
    run.save(place);
    return { tree: own, files: picture.tree, merged, conflicts: [] };
  }
  const isSeen = (await Promise.all(picture.heads.map((head) => contains(copy, head, tip)))).includes(true);
  const next = await join(copy, { base: isSeen ? tip : had, ours: tip, theirs: own });
  if (next.conflicts.length > 0 && !mayAsk) return { ...next, files: picture.tree, merged };
  const setup = await join(copy, { base: known, ours: tip, theirs: found }, "ours");
  const { tree: files } = await join(copy, { base: tip, ours: setup.tree, theirs: next.tree }, "theirs");
  const others = await mergedBy(copy, merged, tip);
  // Submodules stay as they lie there.
  const ground = await withFilesOf(copy, setup.tree, found, await linksIn(copy, found));
  const start = await beginAt(copy, tip, ground, others);
  // Before they stand there: nobody may take them for the agent's work.
  if (next.conflicts.length > 0) run.noteConflicts(next.conflicts);
  await layOut(scene, { files, found: start, branch: place.branch, own: picture.tree });
  run.save({ ...place, known: tip, found: start });
  return { ...next, files, merged: others };
}

/** The files as they are now are the setup's work. */
export async function begin(run: Sender): Promise<void> {
  const { known, branch } = run.work();
  const { tree } = await takePicture(run.scene, run.work());
  const found = await beginAt(copyOf(run.scene.folder), known, tree);
  await layOut(run.scene, { files: tree, found, branch, own: tree });
  run.save({ found });
}

/** Of these files, those in which both versions still stand. */
async function findMarked(copy: string, tree: string, files: readonly string[]): Promise<string[]> {
  if (files.length === 0) return [];
  const search = ["grep", "--name-only", "-z", "-E", "^(<{7}|>{7}) ", tree, "--", ...files];
  const found = splitRecords((await git(copy, search, { answers: [0, 1] })).text);
  return found.map((name) => name.slice(tree.length + 1));
}

/** The agent's own commits as others get them, if they hold all of its work; else that as one commit. */
async function commitWork(
  run: Sender,
  { tree, merged }: CaughtUp,
  { heads: [head] }: Picture,
  title: string,
): Promise<string[]> {
  const copy = copyOf(run.scene.folder);
  const { known, found } = run.work();
  const whole = await commitTree(copy, tree, [known, ...merged], title, run.author);
  if (!head || merged.length > 0 || !(await contains(copy, head, found))) return [whole];
  const list = ["rev-list", "--reverse", "--topo-order", "--parents", head, "--not", found];
  const own = (await gitLine(copy, list)).split("\n").filter(Boolean);
  if (own.length === 0 || own.some((line) => line.split(" ").length > 2)) return [whole];
  let newest = known;
  for (const line of own) {
    const [commit = ""] = line.split(" ");
    const files = await ownWork(copy, { known, found }, commit);
    if (files !== (await treeOf(copy, newest))) newest = await copyCommit(run, commit, files, newest);
  }
  if (tree !== (await treeOf(copy, newest)))
    newest = await commitTree(copy, tree, [newest], title, run.author);
  return [newest, whole];
}

async function copyCommit(run: Sender, commit: string, tree: string, parent: string): Promise<string> {
  const copy = copyOf(run.scene.folder);
  const format = "--format=%an%n%ae%n%aI%n%cn%n%ce%n%B";
  const [name, email, date, byName, byEmail, ...message] = (
    await gitLine(copy, ["log", "-1", format, commit])
  ).split("\n");
  return commitTree(copy, tree, [parent], run.hide(message.join("\n")), {
    GIT_AUTHOR_NAME: name,
    GIT_AUTHOR_EMAIL: email,
    GIT_AUTHOR_DATE: date,
    GIT_COMMITTER_NAME: byName,
    GIT_COMMITTER_EMAIL: byEmail,
  });
}

/** Whose branch it is may be the host's decision: then the one counts that the agent has chosen, if nobody else has it. */
async function takeAgentsBranch(run: Sender, { branch: chosen }: Picture): Promise<void> {
  const { folder, signal } = run.scene;
  const { isRefused, branch } = run.work();
  if (!isRefused || !chosen || chosen === branch || (await commitAt(folder, branch))) return;
  const check = ["check-ref-format", `refs/heads/${chosen}`];
  if ((await git(copyOf(folder), check, { answers: [0, 1] })).code !== 0) return;
  if (!(await fetchBranch(await run.openSource(), folder, chosen, signal))) run.save({ branch: chosen });
}

/** Answers "moved" when others were quicker. */
async function send(run: Sender, commit: string, files: string): Promise<Problem | "moved" | null> {
  const { folder, signal } = run.scene;
  const copy = copyOf(folder);
  const { known, branch } = run.work();
  const fresh = await gitLine(copy, ["rev-list", commit, "--not", "--branches"]);
  // None where another run has made the very same commit in the same second.
  for (const tree of fresh.split("\n").filter(Boolean)) {
    const leaks = await findCredentials(copy, { known, tree }, run.secrets, signal);
    if (leaks.length > 0) return { kind: "credentials", leaks };
  }
  const found = await beginAt(copy, commit, files);
  const source = await run.openSource();
  const before = await commitAt(folder, branch);
  // Whoever goes on after a crash begins there, if it has arrived.
  run.save({ sent: { known: commit, found } });
  try {
    await pushCommits(source, folder, branch, commit, signal);
  } catch (error) {
    signal.throwIfAborted();
    const now = await fetchBranch(source, folder, branch, signal);
    // Only the answer may have got lost.
    if (!(await contains(copy, now, commit))) {
      if ((now ?? "") !== before) return "moved";
      if (!(error instanceof RefusedPush)) throw error;
      if (!now) run.save({ isRefused: true });
      return { kind: "refused", reason: error.message, isNewBranch: !now };
    }
  }
  run.save({ known: commit, found, sent: undefined });
  return null;
}

/**
 * Brings the work to its branch. Answers what the agent has to see to first; without `mayAsk`, the files stay as they are
 * then.
 */
export async function push(run: Sender, title: string, mayAsk: boolean): Promise<Problem | null> {
  const { scene } = run;
  const copy = copyOf(scene.folder);
  for (let tries = 1; ; tries++) {
    const { found, branch } = run.work();
    await comeBack(scene, found, branch);
    const picture = await takePicture(scene, run.work(), run.listWritten());
    const marked = await findMarked(copy, picture.tree, [...picture.unmerged, ...run.conflicts]);
    if (marked.length > 0) return { kind: "conflicts", files: marked, areLeft: true };
    await takeAgentsBranch(run, picture);
    const now = await catchUp(run, picture, mayAsk);
    if (now.conflicts.length > 0) return { kind: "conflicts", files: now.conflicts };
    if (now.merged.length === 0 && now.tree === (await treeOf(copy, run.work().known))) return null;
    const files = await withFilesOf(copy, now.files, picture.tree, await linksIn(copy, picture.tree));
    let answer: Awaited<ReturnType<typeof send>> = null;
    for (const commit of await commitWork(run, now, picture, title)) {
      answer = await send(run, commit, files);
      if (!answer || answer === "moved") break;
    }
    if (answer === "moved" && tries < MOST_TRIES) continue;
    if (answer === "moved")
      throw failure(409, "Others push to the same branch all the time. Try again later.");
    if (answer) return answer;
    await layOut(scene, { ...run.work(), files: now.files, own: picture.tree });
    run.onPushed(run.work().branch);
    const { pull, known } = run.work();
    const after = pull ? await run.readPull(pull) : null;
    // Merged at that very moment, it lacks what came last.
    if (after?.state !== "merged" || tries === MOST_TRIES || (await contains(copy, after.commit, known)))
      return null;
  }
}

/** The branch and its target while no pull request holds what was pushed last. */
export async function findUnproposed(run: Sender): Promise<Pick<Work, "branch" | "target"> | null> {
  const { folder } = run.scene;
  const { branch, pull: address, target } = run.work();
  if (!run.hasOwnBranch && !address) return null;
  const pull = address ? await run.readPull(address) : null;
  const tip = await commitAt(folder, branch);
  if (!tip || (pull && (pull.state !== "closed" || pull.commit === tip))) return null;
  const now = await findTarget(await run.openSource(), run.scene, pull?.target ?? target);
  if (!now || (await contains(copyOf(folder), now.tip, tip))) return null;
  return { branch, target: now.branch };
}
