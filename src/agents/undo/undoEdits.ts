/** Takes back what an agent did to files, and leaves what others have changed in them. */
import { chooseAction } from "../../app/notices/notices.ts";
import type { ChangesOfFile, WayBack } from "../../lib/fileChanges.ts";
import { pathOnHost } from "../../lib/folderAddress.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { joinPath, pathWithin } from "../../lib/paths.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { createCheckpoint } from "../../services/git/checkpoints.ts";
import { inCommitTurn } from "../../services/git/commit.ts";
import { unstageBroughtBack } from "../../services/git/conflicts.ts";
import { readSnapshotFile, revertFileToSnapshot } from "../../services/git/snapshots.ts";
import { planWayBack, takeSteps } from "../../services/orchestrator/index.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { changesByFile } from "./agentEdits.ts";

export interface UndoRequest {
  root: string;
  /** Further folders in which the agent worked. */
  extraRoots?: readonly string[] | undefined;
  /** Another checkout that holds the same work. */
  copy?: string | undefined;
  /** Holds the files as they were before the agent; null without git. */
  snapshot: string | null;
  events: readonly SessionEvent[];
  /** What the user finds the present files under, in the list of checkpoints. */
  title: string;
}

interface Failure {
  path: string;
  reason: string;
}

export interface UndoResult {
  /** The files that are without the agent's changes now. */
  undone: string[];
  /** Files that aren't there: others have removed or moved them, or they are on another branch. */
  gone: string[];
  /** Files that held nothing of the agent's, as when its work is committed on another branch. */
  unchanged: string[];
  /** Files that the user wants left as they are. */
  left: string[];
  failed: Failure[];
  /** Answers where it did: asked about what others have changed since, the user may leave files as they are. */
  takeBack(): Promise<string[]>;
}

/** Answers null when the user would rather leave all as it is. */
export async function undoEdits(request: UndoRequest): Promise<UndoResult | null> {
  const { root, extraRoots = [], copy, snapshot, events, title } = request;
  const folders = [root, ...extraRoots];
  const folderOf = ({ path }: ChangesOfFile) =>
    folders.find((folder) => pathWithin(pathOnHost(folder), path) !== null);
  const all = changesByFile(events, root);
  const reason = "It lies outside the folder.";
  const outside = all.flatMap((file) =>
    folderOf(file) === undefined ? [{ path: file.path, reason: `${file.path}: ${reason}` }] : [],
  );
  const parts: UndoResult[] = [];
  for (const folder of folders) {
    const files = all.filter((file) => folderOf(file) === folder);
    if (files.length === 0) continue;
    const part =
      folder === root ? await undoIn(root, files, snapshot, title) : await undoBeside(folder, files, title);
    if (!part && parts.length === 0) return null;
    parts.push(part ?? { ...NOTHING_UNDONE, left: files.map(({ path }) => path) });
    const again = copy && folder === root && (await undoIn(copy, files, null, title));
    if (again) parts.push({ ...NOTHING_UNDONE, failed: again.failed, takeBack: again.takeBack });
  }
  return {
    undone: parts.flatMap(({ undone }) => undone),
    gone: parts.flatMap(({ gone }) => gone),
    unchanged: parts.flatMap(({ unchanged }) => unchanged),
    left: parts.flatMap(({ left }) => left),
    failed: [...outside, ...parts.flatMap(({ failed }) => failed)],
    async takeBack() {
      const back: string[] = [];
      for (const part of parts) back.push(...(await part.takeBack()));
      return back;
    },
  };
}

const NOTHING_UNDONE: UndoResult = {
  undone: [],
  gone: [],
  unchanged: [],
  left: [],
  failed: [],
  takeBack: async () => [],
};

async function undoIn(
  root: string,
  files: readonly ChangesOfFile[],
  snapshot: string | null,
  title: string,
): Promise<UndoResult | null> {
  const back = await inCommitTurn(root, async () => {
    const way = await goBack(files, root, snapshot, title, UNDOING);
    const changed = way?.steps.map(({ path }) => path) ?? [];
    if (way?.before && changed.length > 0) await unstageBroughtBack(changed, way.before, root);
    return way;
  });
  if (!back) return null;
  const { steps, done, before, ...result } = back;
  return {
    ...result,
    undone: done,
    async takeBack() {
      const title = "Before taking an undo back";
      const again = await inCommitTurn(root, () => goBack(steps, root, null, title, BRINGING_BACK));
      if (again?.failed.length) throw new Error(again.failed.map((failure) => failure.reason).join("\n"));
      return again?.done ?? [];
    },
  };
}

/** In a further folder of the session, whose files the events name by their full path. */
async function undoBeside(folder: string, files: readonly ChangesOfFile[], title: string) {
  const place = pathOnHost(folder);
  const fromThere = ({ path, origins, ...file }: ChangesOfFile): ChangesOfFile => ({
    ...file,
    path: pathWithin(place, path) ?? path,
    ...(origins && { origins: origins.map(fromThere) }),
  });
  let result: UndoResult | null;
  try {
    result = await undoIn(folder, files.map(fromThere), null, title);
  } catch (error) {
    // What was undone in the others must not be forgotten.
    const failed = files.map(({ path }) => ({ path, reason: messageOf(error) }));
    return { ...NOTHING_UNDONE, failed };
  }
  if (!result) return null;
  const full = (paths: readonly string[]) => paths.map((path) => joinPath(place, path));
  return {
    ...result,
    undone: full(result.undone),
    takeBack: async () => full(await result.takeBack()),
    gone: full(result.gone),
    unchanged: full(result.unchanged),
    left: full(result.left),
    failed: result.failed.map(({ path, reason }) => ({ path: joinPath(place, path), reason })),
  };
}

interface Way extends WayBack {
  /** The agent has moved it: where its text is taken from, and the state there. */
  movedTo?: { path: string; state: string | null };
}

/** A file that the agent has moved goes back to its old place with what others have written in the new one. */
async function planWays(files: readonly ChangesOfFile[], root: string): Promise<Way[]> {
  const ways = await planWayBack(root, files);
  const isThere = (path: string) => ways.find((way) => way.path === path)?.from;
  const moves = files.flatMap(({ path, changes: [first], origins = [] }) => {
    const origin = origins.at(-1);
    const isNew = first && "before" in first && first.before === null;
    if (!origin || !isNew || !isThere(path) || isThere(origin.path) !== null) return [];
    const between = origins.slice(0, -1).filter((other) => !isThere(other.path));
    return [{ path, changes: origin.changes, oldPath: origin.path, between }];
  });
  // Of several that were made of one file, none is that file.
  const single = moves.filter(
    ({ oldPath }, index) => !moves.some((other, at) => at !== index && other.oldPath === oldPath),
  );
  const texts = await planWayBack(
    root,
    single.map(({ path, changes }) => ({ path, changes })),
  );
  const whole = new Map<string, Way>();
  for (const [index, { path, from, to, clashes }] of texts.entries()) {
    const { oldPath = "", between = [] } = single[index] ?? {};
    // What others had written in the old place may have to come back as it was there.
    if (to === undefined || clashes || !oldPath) continue;
    // What others wrote there has moved on with the file.
    for (const other of between) whole.set(other.path, { path: other.path, from: null, to: null, clashes });
    whole.set(path, { path, from, to: null, clashes });
    whole.set(oldPath, { path: oldPath, from: null, to, clashes, movedTo: { path, state: from } });
  }
  return ways.map((way) => whole.get(way.path) ?? way);
}

/** What an undo did to a file, as if an agent had done it. */
function stepOf({ path, from, to = null, movedTo }: Way): ChangesOfFile {
  const step = { path, changes: [{ before: from, after: to }] };
  if (!movedTo) return step;
  return { ...step, origins: [{ path: movedTo.path, changes: [{ before: movedTo.state, after: to }] }] };
}

/** A move is undone whole or not at all: where the new place stays as it is, the file would be there twice. */
function isLeftMoved(path: string, files: readonly ChangesOfFile[], ways: readonly Way[]): boolean {
  const places = files.filter(({ origins = [] }) => origins.some((origin) => origin.path === path));
  const there = ways.filter((way) => way.from && places.some((place) => place.path === way.path));
  return there.length > 0 && there.every(({ clashes }) => clashes);
}

/** Asks where others have changed the same lines. Null when the user says no. */
async function goBack(
  files: readonly ChangesOfFile[],
  root: string,
  snapshot: string | null,
  title: string,
  words: ClashWords,
) {
  const ways = await planWays(files, root);
  const lost: Way[] = [];
  for (const way of ways)
    if (way.to === undefined && !(await isInSnapshot(way.path, root, snapshot))) lost.push(way);
  const possible = ways.filter((way) => !lost.includes(way));
  const clashing = possible.filter(({ clashes }) => clashes);
  const choice = clashing.length > 0 ? await askAboutClashes(clashing, words) : "all";
  if (!choice) return null;
  const isMoved = (path: string) => isLeftMoved(path, files, ways);
  const chosen = possible.filter(({ path, clashes }) => choice === "all" || !(clashes || isMoved(path)));
  const staying = possible.filter((way) => !chosen.includes(way));
  // To leave others' changes means to bring them back where the agent has removed the whole file.
  const brought = staying.flatMap((way) =>
    way.removed && !isMoved(way.path) ? [{ ...way, to: way.removed }] : [],
  );
  const changing = [...chosen, ...brought].filter(({ from, to }) => from !== to);
  const failed = lost.map(
    ({ path }): Failure => ({
      path,
      reason: `${path} has changed too much since, and no snapshot holds it.`,
    }),
  );
  let before: string | undefined;
  if (changing.length > 0) {
    const checkpoint = await createCheckpoint(`before-restore-${Date.now()}`, root, title);
    before = checkpoint?.sha;
    failed.push(...(await takeWays(changing, root, snapshot)));
    notifyWorkspaceChanged();
  }
  const isDone = ({ path }: WayBack) => !failed.some((failure) => failure.path === path);
  const isGone = ({ path, from, to }: WayBack) => {
    const last = files.find((file) => file.path === path)?.changes.at(-1);
    return from === null && to === null && last && "after" in last && last.after !== null;
  };
  const unchanged = chosen.filter(({ from, to }) => from !== null && from === to);
  return {
    done: chosen
      .filter((way) => isDone(way) && !unchanged.includes(way) && !isGone(way))
      .map(({ path }) => path),
    unchanged: unchanged.map(({ path }) => path),
    gone: chosen.filter(isGone).map(({ path }) => path),
    left: staying.map(({ path }) => path),
    failed,
    steps: changing.filter(isDone).map(stepOf),
    before,
  };
}

const isInSnapshot = async (path: string, root: string, snapshot: string | null) =>
  snapshot !== null && typeof (await readSnapshotFile(path, root, snapshot)) === "string";

const stateNow = async (path: string, root: string) =>
  (await planWayBack(root, [{ path, changes: [] }]))[0]?.from ?? null;

async function takeWays(ways: Way[], root: string, snapshot: string | null): Promise<Failure[]> {
  const known = ways.flatMap(({ path, from, to }) => (to === undefined ? [] : [{ path, from, to }]));
  const results = await takeSteps(root, known);
  const failed = results.flatMap(({ path, problem }) =>
    problem ? [{ path, reason: `${path}: ${problem}` }] : [],
  );
  // What can't go back to its old place stays in the new one.
  const staying = ways.flatMap(({ path, movedTo }) => {
    const failure = failed.find((other) => other.path === path);
    return movedTo && failure ? [{ path: movedTo.path, from: null, to: movedTo.state, failure }] : [];
  });
  await takeSteps(
    root,
    staying.map(({ path, from, to }) => ({ path, from, to })),
  );
  failed.push(...staying.map(({ path, failure }) => ({ path, reason: failure.reason })));
  for (const way of ways) {
    if (way.to !== undefined) continue;
    // The user may have thought about the question for a while.
    const isSame = (await stateNow(way.path, root)) === way.from;
    const { ok, output } = isSame
      ? await revertFileToSnapshot(way.path, false, root, snapshot ?? "")
      : { ok: false, output: `${way.path} was changed in this moment. Try again.` };
    if (ok) way.to = await stateNow(way.path, root);
    else failed.push({ path: way.path, reason: output.trim() });
  }
  return failed;
}

interface ClashWords {
  aim: string;
  button: string;
}
const UNDOING: ClashWords = { aim: "undo the agent's work there", button: "Undo there, too" };
const BRINGING_BACK: ClashWords = {
  aim: "bring the agent's work back there",
  button: "Bring back there, too",
};

const askAboutClashes = (clashing: readonly Way[], { aim, button }: ClashWords) =>
  chooseAction<"all" | "others">({
    title: "Others have changed the same lines",
    message: `These were also changed by you or by somebody else, in the same places or so close that it can't be told apart:\n\n${clashing.map(({ path }) => path).join("\n")}\n\nTo ${aim} means to lose those changes as well.`,
    choices: [
      { value: "all", label: button },
      { value: "others", label: "Leave these files" },
    ],
  });
