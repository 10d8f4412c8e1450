/** A finished turn keeps its words; the routine steps between them fold into groups with one line each. */
import { capitalize } from "../../lib/format/capitalize.ts";
import type { RowType, ThreadRow } from "./types.ts";

export interface StepEntry {
  /** Position in the turn's rows. */
  index: number;
  /** Identical steps in a row that it stands for. */
  repeat: number;
}
export type StepItem =
  | ({
      kind: "row";
      /** The turn is live. */
      active: boolean;
      /** Other rows follow. */
      superseded: boolean;
    } & StepEntry)
  | { kind: "group"; entries: StepEntry[] };

/**
 * Only these types and narration can join a run; a row of any other type closes it and stands
 * alone.
 */
const GROUPABLE_ROW_TYPES: ReadonlySet<RowType> = new Set(["action", "diff", "sys", "terminal"]);

/** Rows with the same key are the same step again. */
function stepMergeKey(row: ThreadRow, index: number): string {
  // A row that isn't an action, has failed or is unfinished gets a key with its own index, so it
  // can't merge with a neighbour.
  if (row.type !== "action" || row.ok === false || row.unfinished) return `unique:${index}`;
  // The separator keeps the fields apart, so that "ab", "c" and "a", "bc" don't end up as the same
  // key.
  return [row.type, row.kind, row.verb, row.target, row.path, row.note].map((part) => part ?? "").join("\0");
}

/**
 * Only neighbours merge: keys A, A, B, A give repeats 2, 1, 1, and each entry keeps the index of
 * its first row.
 */
function mergeRepeatedSteps(rows: readonly ThreadRow[], indices: readonly number[]): StepEntry[] {
  const entries: StepEntry[] = [];
  let lastKey = "";
  for (const index of indices) {
    const key = stepMergeKey(rows[index] as ThreadRow, index);
    const last = entries.at(-1);
    if (last && key === lastKey) last.repeat++;
    else entries.push({ index, repeat: 1 });
    lastKey = key;
  }
  return entries;
}

export function buildStepGroups(rows: readonly ThreadRow[], active: boolean): StepItem[] {
  const items: StepItem[] = [];
  const lastIndex = rows.length - 1;
  const addRow = ({ index, repeat }: StepEntry) =>
    items.push({ kind: "row", index, active, superseded: index < lastIndex, repeat });
  // The last row never counts as narration, so a turn's closing words stay outside the groups.
  const isNarration = (index: number) =>
    rows[index]?.type === "text" && !rows[index]?.isReport && index < lastIndex;
  // While the turn is live no step is groupable, so each row gets an item of its own.
  const isGroupable = (row: ThreadRow) => !active && !row.isReport && GROUPABLE_ROW_TYPES.has(row.type);

  let run: number[] = [];
  // Narration at the edges of a run stays outside the group. With text at 0, 2 and 4 and steps at
  // 1 and 3, `start` is 1 and `end` is 4: row 0, a group of 1 to 3, then row 4.
  const closeRun = () => {
    const first = run.findIndex((index) => !isNarration(index));
    const start = first === -1 ? run.length : first;
    // A run without steps gives 0 here while `start` is the run's length; Math.max then keeps the
    // middle and the tail empty, so no text is added twice.
    const end = run.findLastIndex((index) => !isNarration(index)) + 1;
    const entries = mergeRepeatedSteps(rows, run.slice(start, Math.max(start, end)));
    for (const index of run.slice(0, start)) addRow({ index, repeat: 1 });
    // A single step stays a plain row, but one that was repeated still becomes a group.
    if (entries.length === 1 && entries[0]?.repeat === 1) addRow(entries[0]);
    else if (entries.length > 0) items.push({ kind: "group", entries });
    for (const index of run.slice(Math.max(start, end))) addRow({ index, repeat: 1 });
    run = [];
  };
  rows.forEach((row, index) => {
    if (isGroupable(row) || isNarration(index)) {
      run.push(index);
      return;
    }
    closeRun();
    addRow({ index, repeat: 1 });
  });
  // Without this, a run that reaches the last row would be lost.
  closeRun();
  return items;
}

function joinWithAnd(words: readonly string[]): string {
  return words.length < 2 ? (words[0] ?? "") : `${words.slice(0, -1).join(", ")} and ${words.at(-1)}`;
}

const countOf = (count: number, noun: string) => `${count} ${noun}${count === 1 ? "" : "s"}`;

/** `repeats` says for each row how often it happened. */
export function stepGroupSummary(rows: readonly ThreadRow[], repeats: readonly number[]): string {
  const kinds = { run: 0, explore: 0, search: 0, edit: 0, create: 0 };
  const verbs = new Map<string, number>();
  let failed = 0;
  rows.forEach(({ type, kind, verb, ok, unfinished }, i) => {
    if (type === "sys" || type === "text") return;
    const count = repeats[i] ?? 1;
    // Failures are counted first, so a failed edit isn't also told as an edited file.
    if (type === "action" && (ok === false || unfinished)) failed += count;
    else if (kind && Object.hasOwn(kinds, kind)) kinds[kind as keyof typeof kinds] += count;
    else if (verb.trim()) verbs.set(verb.trim(), (verbs.get(verb.trim()) ?? 0) + count);
  });
  const { run, explore, search, edit, create } = kinds;
  if (run > 0 && verbs.size === 0 && explore + search + edit + create + failed === 0) {
    return `Executed ${run === 1 ? "command" : `${run} commands`} and checked terminal output`;
  }
  // Two reads, one edit and one failure give "read 2 files, edited 1 file and failed at 1 step"
  // before the capital letter is set.
  const parts = [
    explore > 0 && `read ${countOf(explore, "file")}`,
    search > 0 && "searched the codebase",
    edit > 0 && `edited ${countOf(edit, "file")}`,
    create > 0 && `created ${countOf(create, "file")}`,
    run > 0 && `executed ${run === 1 ? "a command" : `${run} commands`}`,
    ...[...verbs].map(([verb, count]) => verb.toLowerCase() + (count === 1 ? "" : ` ${count}`)),
    failed > 0 && `failed at ${countOf(failed, "step")}`,
  ].filter((part) => part !== false);
  return capitalize(joinWithAnd(parts) || "worked on the task");
}
