/** What an agent did to files, as its events tell it. */
import type { ChangesOfFile, KnownChange } from "../../lib/fileChanges.ts";
import { pathOnHost } from "../../lib/folderAddress.ts";
import { pathWithin } from "../../lib/paths.ts";
import type { SessionEvent, SessionEventOf } from "../../lib/sessionEvents.ts";

const changeOf = ({ before, after, unified, fresh, aside }: SessionEventOf<"diff">): KnownChange =>
  before === undefined || after === undefined
    ? { unified }
    : { before, after, ...(fresh && { wasCommitted: true }), ...(aside && { isAside: true }) };

/** The changes of a file, and of the files that it was made of by a move: their end there is no change of the text. */
const originsAt = ({ origins = [], ...file }: ChangesOfFile): ChangesOfFile[] =>
  [file, ...origins].map(({ path, changes }) => {
    const last = changes.at(-1);
    if (!last || !("after" in last) || last.after !== null) return { path, changes };
    const { before, wasCommitted } = last;
    const seen = { before, after: before, ...(wasCommitted && { wasCommitted }) };
    return { path, changes: [...changes.slice(0, -1), seen] };
  });

type Told = SessionEventOf<"diff"> | SessionEventOf<"conflict_ended"> | SessionEventOf<"changes_undone">;

const toldIn = (events: readonly SessionEvent[]) =>
  events.filter(
    ({ type }) => type === "diff" || type === "conflict_ended" || type === "changes_undone",
  ) as Told[];

/** In the order in which it was done, without what the user has undone for a moment only. */
function lastingIn(events: readonly SessionEvent[]): Told[] {
  const lasting: Told[] = [];
  for (const event of toldIn(events).sort((a, b) => (a.order ?? 0) - (b.order ?? 0))) {
    if (event.type !== "changes_undone" || !event.isTakenBack) {
      lasting.push(event);
      continue;
    }
    const undone = lasting.findLastIndex(
      ({ type, path }) => type === "changes_undone" && path === event.path,
    );
    if (undone >= 0) lasting.splice(undone, 1);
  }
  return lasting;
}

/** One change of a file, with its place in the order of all changes. */
interface Step {
  path: string;
  change: KnownChange;
  movedFrom?: string | undefined;
  /** The user has undone it, or it is the way back. */
  isUndone?: boolean;
}

/** Undoing a part of what resolved a conflict would take the other side's work away, or bring the conflict back. */
function beforeConflict(steps: readonly Step[], path: string, conflict: string | null): Step[] {
  const own = steps.filter((step) => step.path === path && !step.isUndone);
  const begun = own.findLastIndex(({ change }) => "after" in change && change.after === conflict);
  const found = own.findIndex(({ change }) => "after" in change && change.before === conflict);
  const end = begun < 0 ? found : begun;
  const resolving = new Set(end < 0 ? [] : own.slice(end));
  return steps.filter((step) => !resolving.has(step));
}

/** Files that were moved come back from where they are. Of old diffs nobody knows the states. */
function wayBack(steps: readonly Step[]): Step[] {
  const moves = new Map<string, number[]>();
  for (const [at, { movedFrom }] of steps.entries())
    if (movedFrom) moves.set(movedFrom, [...(moves.get(movedFrom) ?? []), at]);
  const back = steps.map(({ path, change }, at): Step | null => {
    if (!("after" in change)) return null;
    const places = change.after === null ? (moves.get(path) ?? []) : [];
    const [nearest = -1] = places.toSorted((a, b) => Math.abs(a - at) - Math.abs(b - at));
    const reversed = { before: change.after, after: change.before, isUndo: true };
    return { path, change: reversed, movedFrom: steps[nearest]?.path, isUndone: true };
  });
  return back.filter((step) => step !== null).reverse();
}

function stepsIn(events: readonly SessionEvent[], root: string): Step[] {
  const nameOf = (path: string) => pathWithin(pathOnHost(root), path) ?? path;
  let steps: Step[] = [];
  const lasting = lastingIn(events);
  for (const [index, event] of lasting.entries()) {
    const path = nameOf(event.path);
    if (event.type === "diff") {
      const movedFrom = event.movedFrom && nameOf(event.movedFrom);
      steps.push({ path, change: changeOf(event), movedFrom });
    } else if (event.type === "conflict_ended") steps = beforeConflict(steps, path, event.conflict);
    else if (lasting[index - 1]?.order !== event.order) {
      // All that was undone at once.
      const together = lasting.filter(({ type, order }) => type === event.type && order === event.order);
      const paths = new Set(together.map((other) => nameOf(other.path)));
      const undone = steps.filter((step) => paths.has(step.path) && !step.isUndone);
      for (const step of undone) step.isUndone = true;
      steps = [...steps.filter(({ change, isUndone }) => !isUndone || "after" in change), ...wayBack(undone)];
    }
  }
  return steps;
}

function byFile(steps: readonly Step[]): ChangesOfFile[] {
  const files = new Map<string, ChangesOfFile>();
  for (const { path, change, movedFrom } of steps) {
    const { changes, origins } = files.get(path) ?? { path, changes: [] };
    const earlier = movedFrom ? originsAt(files.get(movedFrom) ?? { path: movedFrom, changes: [] }) : origins;
    // How it was moved tells a link from the file that it leads to.
    const made = movedFrom && "after" in change ? { before: change.after, after: change.after } : change;
    const before = earlier?.map((origin) => ({ ...origin, changes: [...origin.changes, made] }));
    files.set(path, { path, changes: [...changes, change], ...(before && { origins: before }) });
  }
  return [...files.values()];
}

/** In the order in which the agent came to them. Those outside the folder have their full path. */
export const changesByFile = (events: readonly SessionEvent[], root: string): ChangesOfFile[] =>
  byFile(stepsIn(events, root).filter(({ isUndone }) => !isUndone));

/** The agent's changes by file, also those that the user has undone, and their undoing: the last commit may hold them. */
export const historyByFile = (events: readonly SessionEvent[], root: string): ChangesOfFile[] =>
  byFile(stepsIn(events, root));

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

/** Events for the session's record: what was undone is no more in the files, whatever others write there since. */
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

/** The first events, with what has become of their edits since: whoever forgot it would take the user's lines for the agent's. */
export function cutEvents(events: readonly SessionEvent[], count: number): SessionEvent[] {
  const kept = events.slice(0, Math.max(0, count));
  const last = kept.at(-1);
  const since = toldIn(events.slice(kept.length)).filter(({ type }) => type !== "diff");
  return last ? [...kept, ...since.map((event) => ({ ...event, at: last.at }))] : kept;
}

/** Files that changed while its commands ran, without anybody being able to tell by whom. */
export const unclearFiles = (events: readonly SessionEvent[]): string[] => [
  ...new Set(events.flatMap((event) => (event.type === "unclear_changes" ? event.paths : []))),
];

/** Tells the user, who has undone the work, what stays. `gone`: files that aren't there. */
export function whatStays(events: readonly SessionEvent[], gone: readonly string[]): string {
  const places = "not there now. On another branch, or where a file was renamed, the agent's edits remain.";
  return (gone.length > 0 ? ` Not undone: ${gone.join(", ")}, ${places}` : "") + restOf(events);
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
