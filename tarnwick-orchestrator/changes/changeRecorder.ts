import { createSerial } from "../../system/serial.ts";
import { fileDiff } from "../agent/fileDiff.ts";
import { Hider } from "../secretForms.ts";
import { decodeState, encodeFile } from "../workspace/encodings.ts";
import { fileWrites, nextOrder } from "../workspace/files.ts";
import { isInside, isReallyInside, realPlace } from "../workspace/roots.ts";
import {
  type FileChange,
  type FileState,
  isLink,
  laterThan,
  readState,
  stateBeside,
  textOf,
} from "./fileState.ts";
import { filesBetween, type Look } from "./folderLooks.ts";
import { inTurns } from "./inTurns.ts";
import { type KeptFiles, removeOldFiles } from "./keptFiles.ts";
import { committedState, tellChanges } from "./tellChanges.ts";
import {
  type ChangeListener,
  type Diff,
  note,
  notesOf,
  noteWrite,
  type Owner,
  ownersNotedIn,
  shareFiles,
  tellUnattended,
  type UserAction,
  type Watched,
  type Work,
  watchFolder,
} from "./watchedFolder.ts";

/** A longer diff tells nobody anything, and would fill the thread's record. */
const MAX_DIFF = 50_000;
const FORGET_MS = 5 * 60_000;
/** The application starts a service again within seconds. What changes later may be the user's. */
const LEFT_ALONE_MS = 10_000;

/** The file's text, whatever its encoding; undefined for a file that is no text. */
async function shownText(file: string, state: FileState | null): Promise<string | null | undefined> {
  const text = textOf(state);
  if (text !== undefined || !state || isLink(state.name)) return text;
  return (await decodeState(realPlace(file), state.content)) ?? undefined;
}

/** Knows what each edit and each command of an agent has changed, by looking before and after. */
export class ChangeRecorder {
  readonly #kept: KeptFiles;
  readonly #indexes: string;
  readonly #hider: Hider;
  readonly #folders = new Map<string, Watched>();
  /** Two commands that end at once would tell the same. */
  readonly #inOrder = createSerial();

  /** `indexes`: a folder for what may be lost at any time. `hider`: for what is told of the files. */
  constructor(kept: KeptFiles, indexes: string, hider = new Hider()) {
    this.#kept = kept;
    this.#indexes = indexes;
    this.#hider = hider;
    fileWrites.add((write) => {
      for (const watched of this.#folders.values()) noteWrite(watched, write);
    });
  }

  /** Whose commands were at work when an earlier process was killed. */
  get cutOwners(): string[] {
    return ownersNotedIn(this.#indexes);
  }

  async removeOld(): Promise<void> {
    await this.#kept.removeOld();
    await removeOldFiles(this.#indexes);
  }

  /** The repositories within a folder that the last look has found. Only a look there can tell what changes in them. */
  repositoriesIn(folder: string): readonly string[] {
    return this.#watched(folder).tree.repositories;
  }

  #withRepositories(folder: string): string[] {
    return [folder, ...this.repositoriesIn(folder).flatMap((inner) => this.#withRepositories(inner))];
  }

  /** Makes an edit and tells of it. `write` learns what will be told, so that it can be noted before the file changes. */
  async edit(
    folder: string,
    file: string,
    { before, after }: { before: string | null; after: string },
    listener: ChangeListener,
    write: (diff: Diff) => Promise<void>,
  ): Promise<void> {
    const own = this.#withRepositories(folder).findLast((each) => isInside(each, file)) ?? folder;
    this.#watched(own).looks.include(file);
    const beside = (await readState(realPlace(file))) ?? null;
    const committed = await committedState(own, "HEAD", file);
    const isCommitted = (state: FileState | null) =>
      committed !== undefined && state?.name === committed?.name;
    const stateOf = async (text: string) =>
      stateBeside(
        before === null ? Buffer.from(text) : await encodeFile(realPlace(file), text, listener.nameOf(file)),
        beside,
      );
    const [from, to] = [before === null ? null : await stateOf(before), await stateOf(after)];
    const change = {
      before: from,
      after: to,
      order: nextOrder(),
      isAside: isCommitted(to) && from?.name !== to.name,
      wasCommitted: isCommitted(from),
    };
    await this.#kept.aside.note(file, change);
    const diff = await this.#describe(file, change, listener);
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
    let isShared = false;
    const isOther = (other: Work) => other.owner !== owner;
    for (const around of watched.sharing(({ work }) => [...work].some(isOther)))
      for (const other of [...around.work].filter(isOther)) {
        isShared = true;
        other.isShared = true;
        note(around, other);
      }
    // These notes are an earlier command's.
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
      await this.#kept.rights.see(watched.tree.folder, before.files);
      for (const started of watched.userActions) started.look ??= before;
      work.look = before;
      note(watched, work);
      await laterThan(before.time);
      return before;
    };
    const work: Work = {
      owner,
      running: 0,
      isShared,
      writes: new Map(),
      disputed: new Set(),
      told: look(),
    };
    watched.work.add(work);
    return work;
  }

  async #tell(folder: string, watched: Watched, work: Work, listener: ChangeListener): Promise<Look> {
    const look = await this.#tellChanges(folder, watched, work, await work.told, listener);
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
      await this.#inOrder(folder, () =>
        this.#tellChanges(folder, watched, work, look, { ...listener, onDiff }),
      );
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
    if (owner.isBusy)
      await inTurns(this.#withRepositories(folder), async (each) => {
        const { looks, unattended } = this.#watched(each);
        unattended.set(owner, { look: await looks.look(), known: new Set() });
      });
    try {
      return await action();
    } finally {
      // Repositories that have gone meanwhile still have work to end.
      await inTurns(this.#watchedIn(folder), async (watched) => {
        if (watched.unattended.has(owner))
          tellUnattended(watched, owner, await watched.looks.look(), listener);
        if ([...watched.work].some((work) => work.owner === owner)) return;
        watched.notes.get(owner)?.remove();
        watched.notes.delete(owner);
      });
    }
  }

  /** What the user does to files by other means than the editor's. Only what changes meanwhile is in doubt. */
  async duringUserAction<T>(folder: string, action: () => Promise<T>): Promise<T> {
    // That may reach into the repositories within.
    const concerned = new Set([...this.#watchedIn(folder), ...this.#sharing(folder)]);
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

  /** While git keeps the files of a folder, or changes them: it doesn't know who may read them. */
  async duringGit<T>(
    folder: string,
    { keeps, changes }: { keeps: boolean; changes: boolean },
    action: () => Promise<T>,
  ): Promise<T> {
    const { rights } = this.#kept;
    if (changes) return rights.hold(folder, keeps, action);
    if (!keeps) return action();
    // Agents come there later, if at all.
    void inTurns(this.repositoriesIn(folder), (inner) => rights.look(inner));
    const [result] = await Promise.all([action(), rights.look(folder)]);
    return result;
  }

  #watched(folder: string): Watched {
    const known = this.#folders.get(folder);
    if (known) return known;
    const watched = watchFolder(folder, this.#indexes, (concern) => this.#sharing(folder, concern));
    this.#folders.set(folder, watched);
    return watched;
  }

  #watchedIn(folder: string): Watched[] {
    return [...this.#folders].flatMap(([root, watched]) => (isReallyInside(folder, root) ? [watched] : []));
  }

  /** The watched folders that hold some of a folder's files. */
  #sharing(folder: string, concern: (other: Watched) => boolean = () => true): Watched[] {
    return [...this.#folders].flatMap(([other, watched]) =>
      concern(watched) && shareFiles(folder, other) ? [watched] : [],
    );
  }

  #tellChanges(
    folder: string,
    watched: Watched,
    work: Work,
    before: Look,
    listener: ChangeListener,
  ): Promise<Look> {
    const describe = (file: string, change: FileChange) => this.#describe(file, change, listener);
    return tellChanges(folder, watched, work, before, listener, { describe, kept: this.#kept });
  }

  async #describe(
    file: string,
    { before, after, order, isAside, wasCommitted, movedFrom }: FileChange,
    { nameOf }: ChangeListener,
  ): Promise<Diff> {
    for (const state of [before, after]) if (state) await this.#kept.keep(state.content);
    const shown = nameOf(file);
    const texts = [await shownText(file, before), await shownText(file, after)];
    const unified = texts.includes(undefined)
      ? ""
      : this.#hider.hide(fileDiff(shown, texts[0] ?? null, texts[1] ?? null));
    return {
      path: shown,
      unified: unified.length > MAX_DIFF ? unified.slice(0, unified.indexOf("\n@@") + 1) : unified,
      before: before?.name ?? null,
      after: after?.name ?? null,
      order,
      ...(isAside && { aside: true }),
      ...(wasCommitted && { fresh: true }),
      ...(movedFrom !== undefined && { movedFrom: nameOf(movedFrom) }),
    };
  }
}
