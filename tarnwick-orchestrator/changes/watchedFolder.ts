/** What is known of a folder in which agents work: how its files were, who is at work there, who else has written. */
import { existsSync, readdirSync } from "node:fs";
import path from "node:path";
import type { SessionEventFields } from "../../src/lib/sessionEvents.ts";
import { repositoryOf } from "../../system/repositoryOf.ts";
import type { FileWrite } from "../workspace/files.ts";
import { isInside, realPlace } from "../workspace/roots.ts";
import { FolderLooks, filesBetween, type Look } from "./folderLooks.ts";
import { WorkNotes } from "./workNotes.ts";
import { WorkTree } from "./workTree.ts";

const MAX_NAMED = 50;
/** Of files that were changed already when a command began. With more, the notes would slow it down. */
const MAX_NOTED_BYTES = 10 * 1024 * 1024;
/** Between the name of a folder and that of whoever works there. */
const NOTES = ".work.";

export type Diff = SessionEventFields<"diff">;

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
export interface Work {
  owner: Owner;
  running: number;
  /** Others were at work on the folder's files as well. */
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
export type Noted = Pick<Work, "isShared" | "writes" | "disputed"> & {
  /** Null when it is too much to be noted. */
  look: Look | null;
};

export function notesOf({ tree, notes }: Watched, owner: Owner): WorkNotes<Noted> | null {
  if (owner.name === undefined) return null;
  const known = notes.get(owner) ?? new WorkNotes<Noted>(`${tree.index}${NOTES}${owner.name}`);
  notes.set(owner, known);
  return known;
}

/** Notes the work on the disk as soon as something is known of it, for the case that this process is killed. */
export function note(watched: Watched, { owner, look, isShared, writes, disputed }: Work): void {
  if (!look) return;
  const bytes = [...look.files.values()].reduce((sum, { state }) => sum + (state?.content.length ?? 0), 0);
  const noted = bytes > MAX_NOTED_BYTES ? null : look;
  notesOf(watched, owner)?.write({ look: noted, isShared, writes, disputed });
}

/** One folder in which agents work. */
export interface Watched {
  /** Of those that `concern` somebody, the ones that hold some of its files, itself among them. */
  sharing: (concern: (other: Watched) => boolean) => Watched[];
  tree: WorkTree;
  looks: FolderLooks;
  work: Set<Work>;
  userActions: Set<UserAction>;
  endedActions: number;
  /** By whose commands go on while nobody waits for them. */
  unattended: Map<Owner, Unattended>;
  notes: Map<Owner, WorkNotes<Noted>>;
  forgetting?: NodeJS.Timeout;
}

/** Something that the user is doing in a folder. */
export interface UserAction {
  /** How the files were when it began, or the first command beside it. */
  look?: Look;
}

interface Unattended {
  /** How the files were when the waiting ended. */
  look: Look;
  /** Places of files that somebody known has changed since. */
  known: Set<string>;
}

/**
 * Whether some files lie in both folders, by whatever names these were opened. A repository within a folder, such as an
 * agent's copy of the project, has none of that folder's.
 */
export function shareFiles(one: string, other: string): boolean {
  const [a, b] = [realPlace(one), realPlace(other)];
  const [outer, inner] = isInside(a, b) ? [a, b] : [b, a];
  const repository = repositoryOf(inner);
  const isApart = !isInside(repository, outer) && existsSync(path.join(repository, ".git"));
  return isInside(outer, inner) && !isApart;
}

/** Begins to know a folder. `indexes`: where notes on it lie. */
export function watchFolder(folder: string, indexes: string, sharing: Watched["sharing"]): Watched {
  const tree = new WorkTree(folder, indexes);
  return {
    sharing,
    tree,
    looks: new FolderLooks(tree),
    work: new Set(),
    userActions: new Set(),
    endedActions: 0,
    unattended: new Map(),
    notes: new Map(),
  };
}

/** Whose commands were at work when an earlier process was killed. */
export const ownersNotedIn = (indexes: string): string[] =>
  (existsSync(indexes) ? readdirSync(indexes) : []).flatMap((name) => name.split(NOTES)[1] ?? []);

/** Somebody who types saves a file hundreds of times: as long as nobody has looked between, that is one write. */
function withWrite(earlier: readonly FileWrite[], write: FileWrite, isUnseen: boolean): FileWrite[] {
  const last = earlier.at(-1);
  const goesOn = isUnseen && last?.after && write.before && Buffer.compare(last.after, write.before) === 0;
  return goesOn
    ? [...earlier.slice(0, -1), { ...write, before: last.before, order: last.order }]
    : [...earlier, write];
}

/** The service itself writes to a file, be it the user's editor or an agent's edit. */
export function noteWrite(watched: Watched, write: FileWrite): void {
  const { work, unattended, looks } = watched;
  const isUnseen = looks.noteWrite(write.file);
  for (const each of work) {
    const earlier = each.writes.get(write.file) ?? [];
    each.writes.set(write.file, withWrite(earlier, write, isUnseen));
    note(watched, each);
  }
  for (const { known } of unattended.values()) known.add(write.file);
}

/** Names what has changed while an owner's commands went on and nobody waited for them. */
export function tellUnattended(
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

/** Names the paths, or of very many the folders in which they lie. */
export const namesOf = (paths: readonly string[]): string[] =>
  paths.length <= MAX_NAMED ? [...paths] : [...new Set(paths.map((path) => path.replace(/\/.*/s, "/")))];
