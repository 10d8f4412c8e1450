/** What an agent did to files, as its events tell it. */
import type { ChangesOfFile, KnownChange } from "../../lib/fileChanges.ts";
import { pathOnHost } from "../../lib/folderAddress.ts";
import { pathWithin } from "../../lib/paths.ts";
import type { SessionEvent, SessionEventOf } from "../../lib/sessionEvents.ts";

const changeOf = ({ before, after, unified, aside }: SessionEventOf<"diff">): KnownChange =>
  before === undefined || after === undefined
    ? { unified }
    : { before, after, ...(aside && { isAside: true }) };

/** The same move has also ended the file there. */
const originsAt = ({ origins = [], ...file }: ChangesOfFile): ChangesOfFile[] =>
  [file, ...origins].map(({ path, changes }) => {
    const last = changes.at(-1);
    return { path, changes: last && "after" in last && last.after === null ? changes.slice(0, -1) : changes };
  });

/** Undoing a part of what resolved a conflict would take the other side's work away, or bring the conflict back. */
function beforeConflict(changes: KnownChange[], conflict: string | null): KnownChange[] {
  const begun = changes.findLastIndex((change) => "after" in change && change.after === conflict);
  const found = changes.findIndex((change) => "after" in change && change.before === conflict);
  const end = begun < 0 ? found : begun;
  return end < 0 ? changes : changes.slice(0, end);
}

function thereAndBack({ undone = [], changes }: ChangesOfFile): KnownChange[] {
  const back = changes.flatMap((change) =>
    "after" in change ? { ...change, before: change.after, after: change.before } : [],
  );
  return back.length === changes.length ? [...undone, ...changes, ...back.toReversed()] : [];
}

const toldIn = (events: readonly SessionEvent[]) =>
  events.filter(({ type }) => type === "diff" || type === "conflict_ended" || type === "changes_undone") as (
    | SessionEventOf<"diff">
    | SessionEventOf<"conflict_ended">
    | SessionEventOf<"changes_undone">
  )[];

/** In the order in which the agent came to them. Those outside the folder have their full path. */
export function changesByFile(events: readonly SessionEvent[], root: string): ChangesOfFile[] {
  const files = new Map<string, ChangesOfFile>();
  const nameOf = (path: string) => pathWithin(pathOnHost(root), path) ?? path;
  const undone = new Map<string, ChangesOfFile>();
  for (const event of toldIn(events).sort((a, b) => (a.order ?? 0) - (b.order ?? 0))) {
    const path = nameOf(event.path);
    const file = files.get(path) ?? { path, changes: [] };
    if (event.type === "conflict_ended") {
      files.set(path, { ...file, changes: beforeConflict(file.changes, event.conflict) });
      continue;
    }
    if (event.type === "changes_undone") {
      const back = undone.get(path);
      if (!event.isTakenBack) undone.set(path, file);
      if (!event.isTakenBack) files.set(path, { path, changes: [], undone: thereAndBack(file) });
      else if (back) files.set(path, { ...back, changes: [...back.changes, ...file.changes] });
      continue;
    }
    const change = changeOf(event);
    const origins = event.movedFrom
      ? originsAt(files.get(nameOf(event.movedFrom)) ?? { path: nameOf(event.movedFrom), changes: [] })
      : file.origins?.map((origin) => ({ ...origin, changes: [...origin.changes, change] }));
    const { undone: past } = file;
    const changes = [...file.changes, change];
    files.set(path, { path, changes, ...(origins && { origins }), ...(past && { undone: past }) });
  }
  return [...files.values()].filter(({ changes }) => changes.length > 0);
}

/** These files, and the places between which the agent has moved them: a move is undone whole, or the file would be in none. */
export function withMoves(
  events: readonly SessionEvent[],
  root: string,
  paths: readonly string[],
): ReadonlySet<string> {
  const whole = new Set(paths);
  const moves = changesByFile(events, root).map(({ path, origins = [] }) => [
    path,
    ...origins.map((origin) => origin.path),
  ]);
  for (let size = 0; size !== whole.size; ) {
    size = whole.size;
    for (const places of moves)
      if (places.some((place) => whole.has(place))) for (const place of places) whole.add(place);
  }
  return whole;
}

/** For the record of a session: what was undone is no more in the files, whatever others write there since. */
export function undoneEvents(
  events: readonly SessionEvent[],
  paths: readonly string[],
  isTakenBack = false,
): SessionEvent[] {
  const orders = toldIn(events).map(({ order = 0 }) => order);
  const order = orders.reduce((last, next) => Math.max(last, next), 0) + 0.5;
  const at = events.at(-1)?.at ?? new Date().toISOString();
  return paths.map((path) => ({
    type: "changes_undone",
    id: `undone-${crypto.randomUUID()}`,
    session_id: "",
    agent_id: null,
    at,
    path,
    order,
    ...(isTakenBack && { isTakenBack }),
  }));
}

/** Files that changed while its commands ran, without anybody being able to tell by whom. */
export const unclearFiles = (events: readonly SessionEvent[]): string[] => [
  ...new Set(events.flatMap((event) => (event.type === "unclear_changes" ? event.paths : []))),
];

/** For whoever has undone the work. `gone`: files that others have removed or moved. */
export function whatStays(events: readonly SessionEvent[], gone: readonly string[]): string {
  const moved = "no longer there. Where a file was renamed, the agent's edits are still in it.";
  return (gone.length > 0 ? ` Not undone: ${gone.join(", ")}, ${moved}` : "") + restOf(events);
}

function restOf(events: readonly SessionEvent[]): string {
  const unclear = unclearFiles(events);
  const files = unclear.length > 3 ? `${unclear.length} files` : unclear.join(", ");
  if (unclear.length > 0)
    return ` What changed in ${files} while its commands ran stays: it can't be told by whom.`;
  return events.some(({ type }) => type === "terminal")
    ? " What its commands did elsewhere stays, for instance in files that git ignores."
    : "";
}
