/** The files that a session's agent has changed. */
import type { AgentSession } from "../../agents/types.ts";
import { allRows } from "../rows/buildThreadRows.ts";
import { hasWritten } from "../rows/fileRows.ts";
import type { ThreadRow } from "../rows/types.ts";

export interface ChangedFile {
  path: string;
  add: number;
  del: number;
  /** The agent created it, so that undoing means to delete it. */
  isNew: boolean;
}

const changes = (row: ThreadRow): boolean =>
  Boolean(row.path) &&
  (row.type === "diff" || row.kind === "edit" || row.kind === "create") &&
  hasWritten(row);

const filesOfRows = new WeakMap<readonly ThreadRow[], ChangedFile[]>();

/** In the order in which the agent came to them. */
export function changedFilesOfRows(rows: readonly ThreadRow[]): ChangedFile[] {
  const known = filesOfRows.get(rows);
  if (known) return known;
  const files = [...allRows(rows)].filter(changes).map(({ path = "", add = 0, del = 0, kind, unified }) => ({
    path,
    add,
    del,
    // Only a diff proves it: a tool that writes a file may have written over one of the user's.
    isNew: kind === "create" && unified !== undefined,
  }));
  const merged = mergeChangedFiles([files]);
  filesOfRows.set(rows, merged);
  return merged;
}

export function mergeChangedFiles(lists: readonly ChangedFile[][]): ChangedFile[] {
  const byPath = new Map<string, ChangedFile>();
  for (const file of lists.flat()) {
    const known = byPath.get(file.path);
    if (!known) byPath.set(file.path, { ...file });
    else {
      known.add += file.add;
      known.del += file.del;
      known.isNew ||= file.isNew;
    }
  }
  return [...byPath.values()];
}

/** Changes with the file's counts: what is changed again wants to be reviewed again. */
export const reviewMarkOf = ({ add, del }: ChangedFile): string => `${add}/${del}`;

export interface ReviewState {
  /** Without those that the user has undone. */
  live: ChangedFile[];
  pending: ChangedFile[];
  isReviewed(file: ChangedFile): boolean;
}

export function reviewStateOf(
  files: readonly ChangedFile[],
  { reviewed, reverted }: Pick<AgentSession, "reviewed" | "reverted">,
): ReviewState {
  const isReviewed = (file: ChangedFile) => reviewed?.[file.path] === reviewMarkOf(file);
  const live = files.filter(({ path }) => !(reverted && Object.hasOwn(reverted, path)));
  return { live, pending: live.filter((file) => !isReviewed(file)), isReviewed };
}
