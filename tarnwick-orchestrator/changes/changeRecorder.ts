import { existsSync, readdirSync } from "node:fs";
import path from "node:path";
import type { SessionEventFields } from "../../src/lib/sessionEvents.ts";
import { createSerial } from "../../system/serial.ts";
import { fileDiff } from "../agent/fileDiff.ts";
import { type FileWrite, fileWrites, nextOrder } from "../workspace/files.ts";
import { isInside, realPlace } from "../workspace/roots.ts";
import {
  type FileState,
  isChangedAfter,
  isLarge,
  isOlder,
  type MaybeState,
  readState,
  stateBeside,
  stateInCommit,
  textOf,
} from "./fileState.ts";
import { byTopFolder, FolderLooks, filesBetween, type Look } from "./folderLooks.ts";
import { broughtByGit } from "./gitSteps.ts";
import { inTurns } from "./inTurns.ts";
import { type KeptFiles, removeOldFiles } from "./keptFiles.ts";
import { findOrigins, splitMove } from "./movedFiles.ts";
import { type Change, WorkAside } from "./workAside.ts";
import { WorkNotes } from "./workNotes.ts";
import { WorkTree } from "./workTree.ts";

/** More than these in one folder are dependencies or build output that nobody has ignored yet. */
const MAX_NEW = 500;
const MAX_NAMED = 50;
/** A longer diff tells nobody anything, and would fill the thread's record. */
const MAX_DIFF = 50_000;
const FORGET_MS = 5 * 60_000;
/** Of files that were changed already when a command began. With more, the notes would slow it down. */
const MAX_NOTED_BYTES = 10 * 1024 * 1024;
/** Between the name of a folder and that of whoever works there. */
const NOTES = ".work.";
/** The application starts a service again within seconds. What changes later may be the user's. */
const LEFT_ALONE_MS = 10_000;

type Diff = SessionEventFields<"diff">;

/** Who hears what an agent has changed. */
export interface ChangeListener {
  /** How the thread names a file. */
  nameOf(file: string): string;
  onDiff(diff: Diff): void;
  onConflictEnded(ended: SessionEventFields<"conflict_ended">): void;
  /** Changed, but by whom or how isn't known. */
  onUnclear(paths: string[]): void;
}

/** Whose commands these are. One's own don't have to be told apart. */
export interface Owner {
  /** Lasts longer than this process. Without it, nobody can tell what a kill cuts off. */
  readonly name?: string;
  /** Some go on in the background. */
  readonly isBusy?: boolean;
}

/** Commands, or servers' tools, that may change any file. Those of one owner that overlap are one work. */
interface Work {
  owner: Owner;
  running: number;
  /** Others were at work in the folder as well. */
  isShared: boolean;
  /** What the service itself has written meanwhile, by place. */
  writes: Map<string, FileWrite[]>;
  /** Files that changed while the user did something in the folder. */
  disputed: Set<string>;
  /** How the files were when it began, or when one of its commands ended: what changed until then is told. */
  told: Promise<Look>;
  /** The latest that `told` has given. */
  look?: Look;
  /** Of an earlier process: what changed later may be the user's. */
  until?: number;
}

/** What the next process needs to know of a work. */
type Noted = Pick<Work, "isShared" | "writes" | "disputed"> & {
  /** Null when it is too much to be noted. */
  look: Look | null;
};

function notesOf({ tree, notes }: Watched, owner: Owner): WorkNotes<Noted> | null {
  if (owner.name === undefined) return null;
  const known = notes.get(owner) ?? new WorkNotes<Noted>(`${tree.index}${NOTES}${owner.name}`);
  notes.set(owner, known);
  return known;
}

/** As soon as something is known of it, so that a kill finds it noted. */
function note(watched: Watched, { owner, look, isShared, writes, disputed }: Work): void {
  if (!look) return;
  const bytes = [...look.files.values()].reduce((sum, { state }) => sum + (state?.content.length ?? 0), 0);
  const noted = bytes > MAX_NOTED_BYTES ? null : look;
  notesOf(watched, owner)?.write({ look: noted, isShared, writes, disputed });
}

/** One folder in which agents work. */
interface Watched {
  tree: WorkTree;
  looks: FolderLooks;
  work: Set<Work>;
  aside: WorkAside;
  userActions: Set<UserAction>;
  endedActions: number;
  /** By whose commands go on while nobody waits for them. */
  unattended: Map<Owner, Unattended>;
  notes: Map<Owner, WorkNotes<Noted>>;
  forgetting?: NodeJS.Timeout;
}

/** Something that the user is doing in a folder. */
interface UserAction {
  /** How the files were when it began, or the first command beside it. */
  look?: Look;
}

interface Unattended {
  /** How the files were when the waiting ended. */
  look: Look;
  /** Places of files that somebody known has changed since. */
  known: Set<string>;
}

async function areChangedAfter(files: readonly string[], time: number): Promise<boolean> {
  for (const file of files) if (await isChangedAfter(file, time)) return true;
  return false;
}

/** Knows what each edit and each command of an agent has changed, by looking before and after. */
export class ChangeRecorder {
  readonly #kept: KeptFiles;
  readonly #indexes: string;
  readonly #folders = new Map<string, Watched>();
  /** Two commands that end at once would tell the same. */
  readonly #inOrder = createSerial();

  /** `indexes`: a folder for what may be lost at any time. */
  constructor(kept: KeptFiles, indexes: string) {
    this.#kept = kept;
    this.#indexes = indexes;
    fileWrites.add((write) => {
      for (const watched of this.#folders.values()) {
        const { work, unattended, looks } = watched;
        const isUnseen = looks.noteWrite(write.file);
        for (const each of work) {
          const earlier = each.writes.get(write.file) ?? [];
          each.writes.set(write.file, withWrite(earlier, write, isUnseen));
          note(watched, each);
        }
        for (const { known } of unattended.values()) known.add(write.file);
      }
    });
  }

  /** Whose commands were at work when an earlier process was killed. */
  get cutOwners(): string[] {
    const names = existsSync(this.#indexes) ? readdirSync(this.#indexes) : [];
    return names.flatMap((name) => name.split(NOTES)[1] ?? []);
  }

  async removeOld(): Promise<void> {
    await this.#kept.removeOld();
    await removeOldFiles(this.#indexes);
  }

  /** Makes an edit and tells of it. `write` learns what will be told, so that it can be noted before the file changes. */
  async edit(
    folder: string,
    file: string,
    { before, after }: { before: string | null; after: string },
    listener: ChangeListener,
    write: (diff: Diff) => Promise<void>,
  ): Promise<void> {
    const { looks, aside } = this.#watched(folder);
    looks.include(file);
    const beside = (await readState(realPlace(file))) ?? null;
    const change = {
      before: before === null ? null : stateBeside(Buffer.from(before), beside),
      after: stateBeside(Buffer.from(after), beside),
      order: nextOrder(),
    };
    const isCommitted = async () => (await committedState(folder, "HEAD", file))?.name === change.after.name;
    const [part = change, ...more] = await aside.tellApart(file, change, isCommitted);
    const diff = await this.#describe(file, more.length > 0 ? change : part, listener);
    await write(diff);
    listener.onDiff({ ...diff, order: nextOrder() });
  }

  /** Does what may change any file of the folder, and tells what it has changed. */
  async during<T>(
    folder: string,
    owner: Owner,
    listener: ChangeListener,
    action: () => Promise<T>,
  ): Promise<T> {
    const watched = this.#watched(folder);
    const work =
      [...watched.work].find((other) => other.owner === owner) ?? this.#begin(watched, owner, listener);
    work.running++;
    try {
      await work.told;
      try {
        return await action();
      } finally {
        const goesOn = owner.isBusy;
        const look = await this.#inOrder(folder, () => this.#tell(folder, watched, work, listener));
        if (goesOn) watched.unattended.set(owner, { look, known: new Set() });
      }
    } finally {
      work.running--;
      if (work.running === 0) watched.work.delete(work);
      clearTimeout(watched.forgetting);
      watched.forgetting = setTimeout(() => watched.looks.forget(), FORGET_MS).unref();
    }
  }

  #begin(watched: Watched, owner: Owner, listener: ChangeListener): Work {
    const others = [...watched.work];
    for (const other of others) {
      other.isShared = true;
      note(watched, other);
    }
    // Those of an earlier command.
    notesOf(watched, owner)?.remove();
    const look = async () => {
      let before: Look;
      let ended: number;
      // What the user has done meanwhile may be seen in one file and not in another.
      do {
        ended = watched.endedActions;
        before = await watched.looks.look();
      } while (ended !== watched.endedActions);
      tellUnattended(watched, owner, before, listener);
      for (const started of watched.userActions) started.look ??= before;
      work.look = before;
      note(watched, work);
      return before;
    };
    const work: Work = {
      owner,
      running: 0,
      isShared: others.length > 0,
      writes: new Map(),
      disputed: new Set(),
      told: look(),
    };
    watched.work.add(work);
    return work;
  }

  async #tell(folder: string, watched: Watched, work: Work, listener: ChangeListener): Promise<Look> {
    const look = await this.#compare(folder, watched, work, await work.told, listener);
    work.told = Promise.resolve(look);
    work.look = look;
    note(watched, work);
    return look;
  }

  /**
   * Tells what commands did that an earlier process left when it was killed. `told`: what it has told of the turn.
   * `isWaitedFor`: the agent's own work, and not only that of commands in the background. False when it can't be known,
   * null when nothing was noted: none that is waited for had begun.
   */
  async tellCut(
    folder: string,
    owner: Owner,
    { told, isWaitedFor }: { told: readonly Diff[]; isWaitedFor: boolean },
    listener: ChangeListener,
  ): Promise<boolean | null> {
    const watched = this.#watched(folder);
    const notes = notesOf(watched, owner);
    const left = notes?.read();
    if (!left) return null;
    const { look, isShared, ...known } = left.known;
    if (!look) return false;
    const work: Work = {
      ...known,
      owner,
      running: 1,
      isShared: isShared || !isWaitedFor,
      told: Promise.resolve(look),
      until: left.livedUntil + LEFT_ALONE_MS,
    };
    const isTold = ({ path, before, after }: Diff) =>
      told.some(
        (diff) =>
          diff.path === path &&
          diff.before === before &&
          diff.after === after &&
          (diff.order ?? 0) > look.time * 1000,
      );
    const onDiff = (diff: Diff) => (isTold(diff) ? undefined : listener.onDiff(diff));
    watched.work.add(work);
    try {
      await this.#inOrder(folder, () => this.#compare(folder, watched, work, look, { ...listener, onDiff }));
    } finally {
      watched.work.delete(work);
      notes?.remove();
    }
    return true;
  }

  /**
   * For all that an agent does for one prompt. Names what changes while its commands go on and nobody waits for them:
   * that may as well have been the user.
   */
  async duringTurn<T>(
    folder: string,
    owner: Owner,
    listener: ChangeListener,
    action: () => Promise<T>,
  ): Promise<T> {
    const watched = this.#watched(folder);
    const look = () => watched.looks.look();
    if (owner.isBusy) watched.unattended.set(owner, { look: await look(), known: new Set() });
    try {
      return await action();
    } finally {
      if (watched.unattended.has(owner)) tellUnattended(watched, owner, await look(), listener);
      if (![...watched.work].some((work) => work.owner === owner)) {
        watched.notes.get(owner)?.remove();
        watched.notes.delete(owner);
      }
    }
  }

  /** What the user does to files by other means than the editor's. Only what changes meanwhile is in doubt. */
  async duringUserAction<T>(folder: string, action: () => Promise<T>): Promise<T> {
    const concerned = [...this.#folders].flatMap(([root, watched]) =>
      isInside(folder, root) || isInside(root, folder) ? [watched] : [],
    );
    const starts = new Map<Watched, UserAction>();
    for (const watched of concerned) {
      const start: UserAction = {};
      starts.set(watched, start);
      watched.userActions.add(start);
      if (watched.work.size > 0) start.look = await watched.looks.look();
    }
    try {
      return await action();
    } finally {
      for (const watched of concerned) watched.endedActions++;
      for (const [watched, { look }] of starts)
        if (look && watched.work.size > 0) {
          const changed = filesBetween(look, await watched.looks.look(look));
          for (const work of watched.work) {
            for (const file of changed) work.disputed.add(file);
            note(watched, work);
          }
        }
      for (const [watched, start] of starts) watched.userActions.delete(start);
    }
  }

  #watched(folder: string): Watched {
    const known = this.#folders.get(folder);
    if (known) return known;
    const tree = new WorkTree(folder, this.#indexes);
    const watched: Watched = {
      tree,
      looks: new FolderLooks(tree),
      work: new Set<Work>(),
      aside: new WorkAside(this.#kept, `${tree.index}.aside`),
      userActions: new Set<UserAction>(),
      endedActions: 0,
      unattended: new Map<Owner, Unattended>(),
      notes: new Map<Owner, WorkNotes<Noted>>(),
    };
    this.#folders.set(folder, watched);
    return watched;
  }

  async #compare(
    folder: string,
    watched: Watched,
    work: Work,
    before: Look,
    listener: ChangeListener,
  ): Promise<Look> {
    const after = await watched.looks.look(before);
    const written = writtenAndGone(folder, before, work);
    for (const file of written.keys())
      if (!after.files.has(file)) after.files.set(file, { stamp: "", state: null, order: nextOrder() });
    for (const { look } of watched.userActions)
      if (look) for (const file of filesBetween(look, after)) work.disputed.add(file);
    // All of it together: half of a move would lose the file.
    const isLate =
      work.until !== undefined && (await areChangedAfter(filesBetween(before, after), work.until));
    const leftOut = tooMany(folder, before, after);
    const hasUnread = [...after.files].some(
      ([file, { state }]) => state === undefined && !before.files.has(file),
    );
    const unchanged = await this.#unchangedGone(folder, before, after);
    const gone = new Map([...goneBetween(before, after), ...unchanged]);
    for (const [file, content] of written) gone.set(file, stateBeside(content, gone.get(file) ?? null));
    const originOf = findOrigins([...gone]);
    // Say the lock file of the whole repository. It can be told, but neither taken back nor committed from here.
    const unclear = [...after.beside].flatMap(([file, stamp]) =>
      before.beside.get(file) === stamp ? [] : [file],
    );
    const ended = conflictsOnlyOf(before, after);
    const begun = conflictsOnlyOf(after, before);
    await inTurns(ended, async (file) => {
      const conflict = await committedState(folder, before.merging?.tree, file);
      if (conflict !== undefined)
        listener.onConflictEnded({
          path: listener.nameOf(file),
          conflict: conflict?.name ?? null,
          order: nextOrder(),
        });
    });
    await inTurns(after.files, async ([file, now]) => {
      const known = before.files.get(file);
      const others = writesSince(before, work, file).filter(({ order }) => order < now.order);
      if (known && known.stamp === now.stamp && others.length === 0) return;
      if (now.state === null && leftOut.has(file)) {
        unclear.push(file);
        return;
      }
      // Git takes a moment for each question, and a command may bring thousands of files.
      const isNewToGit = after.head === before.head && after.news.has(file);
      const readCommitted = async () => (isNewToGit ? null : committedState(folder, before.head, file));
      // Git would have named it before.
      const isKnownToGit = after.listed.has(file) || after.steps.some(({ files }) => files.has(file));
      // What git wrote at a conflict isn't the agent's: without it the other side would be lost.
      const isGits = ended.has(file) || begun.has(file);
      const found = isGits
        ? await committedState(folder, after.merging?.tree ?? after.head, file)
        : known
          ? known.state
          : stateBefore(await readCommitted(), isKnownToGit ? [] : others);
      const moves = after.steps.filter(({ kind, files }) => kind !== "commit" && files.has(file));
      const { state: start, commit = before.head } =
        moves.length === 0
          ? { state: found }
          : await broughtByGit(folder, file, moves, others.length > 0 ? undefined : found, now.state);
      const isTold = start !== null || !leftOut.has(file);
      const changes =
        isTold && start !== undefined && now.state !== undefined
          ? between(start, others, now.state, now.order)
          : undefined;
      // Git ignored it until now, or it lay in a repository of its own, or outside: whose it is isn't known.
      const isFound =
        !known &&
        start === null &&
        others.length === 0 &&
        now.state &&
        (await isOlder(file, before.time)) &&
        !originOf(file, now.state);
      // A new file that wasn't read may be this one, moved: they go together.
      const isHalf = hasUnread && now.state === null && start && isLarge(start);
      const isDisputed = isFound || isHalf || isLate || work.isShared || work.disputed.has(file);
      const last = changes?.pop();
      if (last) {
        const wasCommitted = async () =>
          !after.listed.has(file) &&
          commit !== undefined &&
          (await stateInCommit(folder, commit, file).catch(() => undefined))?.name === last.after?.name;
        changes?.push(...(await watched.aside.tellApart(file, last, wasCommitted)));
      }
      if (changes && start === null) splitMove(file, changes, originOf);
      if (!changes || (isDisputed && changes.length > 0)) unclear.push(file);
      else for (const change of changes) listener.onDiff(await this.#describe(file, change, listener));
      for (const { known } of watched.unattended.values()) known.add(realPlace(file));
    });
    if (unclear.length > 0) listener.onUnclear(namesOf(unclear.map(listener.nameOf)));
    return after;
  }

  /** Files that are there no longer, and were as committed. */
  async #unchangedGone(folder: string, before: Look, after: Look): Promise<Map<string, FileState>> {
    const gone = new Map<string, FileState>();
    const isOther = after.head !== before.head;
    if (isOther && (after.steps.length === 0 || after.steps.some(({ kind }) => kind !== "commit")))
      return gone;
    const isNew = (file: string) => !before.files.has(file) && (isOther || after.news.has(file));
    if (![...after.files].some(([file, { stamp }]) => stamp && isNew(file))) return gone;
    await inTurns(after.files, async ([file, { state }]) => {
      if (state !== null || before.files.has(file)) return;
      const committed = await committedState(folder, before.head, file);
      if (committed && committed.content.length > 0) gone.set(file, committed);
    });
    return gone;
  }

  async #describe(
    file: string,
    { before, after, order, isAside, movedFrom }: Change,
    { nameOf }: ChangeListener,
  ): Promise<Diff> {
    for (const state of [before, after]) if (state) await this.#kept.keep(state.content);
    const shown = nameOf(file);
    const texts = [textOf(before), textOf(after)];
    const unified = texts.includes(undefined) ? "" : fileDiff(shown, texts[0] ?? null, texts[1] ?? null);
    return {
      path: shown,
      unified: unified.length > MAX_DIFF ? unified.slice(0, unified.indexOf("\n@@") + 1) : unified,
      before: before?.name ?? null,
      after: after?.name ?? null,
      order,
      ...(isAside && { aside: true }),
      ...(movedFrom !== undefined && { movedFrom: nameOf(movedFrom) }),
    };
  }
}

function conflictsOnlyOf({ merging }: Look, other: Look): ReadonlySet<string> {
  const isSame = merging?.tree === other.merging?.tree;
  return merging && !isSame ? merging.conflicts : new Set();
}

/** Somebody who types saves a file hundreds of times: as long as nobody has looked between, that is one write. */
function withWrite(earlier: readonly FileWrite[], write: FileWrite, isUnseen: boolean): FileWrite[] {
  const last = earlier.at(-1);
  const goesOn = isUnseen && last?.after && write.before && Buffer.compare(last.after, write.before) === 0;
  return goesOn
    ? [...earlier.slice(0, -1), { ...write, before: last.before, order: last.order }]
    : [...earlier, write];
}

/** What the service itself has written to a file since a look. */
const writesSince = ({ files, time }: Look, { writes }: Work, file: string): readonly FileWrite[] =>
  writes.size === 0
    ? []
    : (writes.get(realPlace(file)) ?? []).filter(
        ({ order }) => order > (files.get(file)?.order ?? time * 1000),
      );

/** What the service has written meanwhile and is there no longer. Of new files, git knows nothing. */
function writtenAndGone(folder: string, before: Look, work: Work): Map<string, Uint8Array> {
  const gone = new Map<string, Uint8Array>();
  const place = realPlace(folder);
  for (const real of work.writes.keys()) {
    if (!isInside(place, real) || existsSync(real)) continue;
    const file = path.join(folder, path.relative(place, real));
    const content = writesSince(before, work, file).at(-1)?.after;
    if (content?.length) gone.set(file, content);
  }
  return gone;
}

/** What others had changed, and is there no longer. */
function goneBetween(before: Look, after: Look): Map<string, FileState> {
  const gone = new Map<string, FileState>();
  for (const [file, { state }] of before.files)
    if (state && state.content.length > 0 && after.files.get(file)?.state === null) gone.set(file, state);
  return gone;
}

/** New files that nobody wants to be told of one by one. Where they may have been moved, the old ones go with them. */
function tooMany(root: string, before: Look, after: Look): Set<string> {
  const come: string[] = [];
  const gone: string[] = [];
  let isWhole = true;
  for (const [file, { state }] of after.files) {
    if (state === null && before.files.get(file)?.state !== null) gone.push(file);
    if (state === null || before.files.has(file)) continue;
    come.push(file);
    isWhole &&= state !== undefined;
  }
  const flood = byTopFolder(root, come).filter(({ length }) => length > MAX_NEW + gone.length);
  const isHalf = gone.length > MAX_NEW && (flood.length > 0 || !isWhole);
  return new Set([...flood.flat(), ...(isHalf ? [...come, ...gone] : [])]);
}

function tellUnattended(
  { unattended }: Watched,
  owner: Owner,
  now: Look,
  { nameOf, onUnclear }: ChangeListener,
): void {
  const since = unattended.get(owner);
  unattended.delete(owner);
  if (!since) return;
  const isSame = (file: string) => {
    const [old, next] = [since.look.files.get(file)?.state, now.files.get(file)?.state];
    return old !== undefined && old?.name === next?.name;
  };
  const changed = filesBetween(since.look, now).filter(
    (file) => !isSame(file) && !since.known.has(realPlace(file)),
  );
  if (changed.length > 0) onUnclear(namesOf(changed.map(nameOf)));
}

/** Of a file that wasn't among the changed ones: as it was committed, or, if git ignores it, as the first who wrote it has found it. */
const stateBefore = (committed: MaybeState, [first]: readonly FileWrite[]): MaybeState =>
  committed ?? (first ? first.before && stateBeside(first.before, null) : committed);

const committedState = async (folder: string, head: string | undefined, file: string): Promise<MaybeState> =>
  head === undefined ? undefined : await stateInCommit(folder, head, file).catch(() => undefined);

/** Of very many, the folders in which they lie. */
const namesOf = (paths: readonly string[]): string[] =>
  paths.length <= MAX_NAMED ? [...paths] : [...new Set(paths.map((path) => path.replace(/\/.*/s, "/")))];

/** What is left when the service's own writes are taken out: each tells what it found, and what it left. */
function between(
  start: FileState | null,
  writes: readonly FileWrite[],
  end: FileState | null,
  order: number,
): Change[] {
  const changes: Change[] = [];
  let before = start;
  for (const write of writes) {
    const [found, left] = [write.before, write.after].map(
      (content) => content && stateBeside(content, before),
    );
    changes.push({ before, after: found ?? null, order: write.order - 0.5 });
    before = left ?? null;
  }
  changes.push({ before, after: end, order });
  return changes.filter((change) => change.before?.name !== change.after?.name);
}
