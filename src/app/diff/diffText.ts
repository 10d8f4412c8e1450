/** Unified diff texts: read line by line, since agents send hunks without headers and with wrong counts too. */
export type DiffRowKind = "add" | "del" | "ctx" | "hunk" | "meta";

export interface DiffRow {
  kind: DiffRowKind;
  /** Without its sign. */
  text: string;
  oldNo?: number;
  newNo?: number;
}

/** Shown before each line. */
export const DIFF_LINE_PREFIX: Record<DiffRowKind, string> = {
  add: "+",
  del: "-",
  ctx: " ",
  hunk: "",
  meta: "",
};

/** Gives the first line of each side and, where they are written, the counts. */
const HUNK_HEADER_PATTERN = /^@@ *-(\d+)(?:,(\d+))? +\+(\d+)(?:,(\d+))? *@@/;
const META_PATTERN = /^(?:diff |index |new file|deleted file|similarity |rename )/;
const FILE_PATTERN = /^(?:--- |\+\+\+ )/;

/** Lines that the hunk in hand still has on each side. */
interface HunkRest {
  old: number;
  new: number;
}

function kindOf(line: string, rest: HunkRest): DiffRowKind {
  // Inside a hunk "--- x" is a deleted line, such as a comment in SQL or Lua.
  const isInside = rest.old > 0 || rest.new > 0;
  if (META_PATTERN.test(line) || (!isInside && FILE_PATTERN.test(line))) return "meta";
  if (HUNK_HEADER_PATTERN.test(line)) return "hunk";
  if (line.startsWith("+")) return "add";
  if (line.startsWith("-")) return "del";
  return line.startsWith("\\") ? "meta" : "ctx";
}

/** One row for each line of the text. */
export function parseDiffRows(unified: string): DiffRow[] {
  let oldNo = 0;
  let newNo = 0;
  let rest: HunkRest = { old: 0, new: 0 };
  return unified.split("\n").map((line): DiffRow => {
    const kind = kindOf(line, rest);
    if (kind === "meta") {
      if (!line.startsWith("\\")) rest = { old: 0, new: 0 };
      return { kind, text: line };
    }
    if (kind === "hunk") {
      const [, oldStart, oldCount = "1", newStart, newCount = "1"] = HUNK_HEADER_PATTERN.exec(line) ?? [];
      oldNo = Number(oldStart);
      newNo = Number(newStart);
      rest = { old: Number(oldCount), new: Number(newCount) };
      return { kind, text: line };
    }
    if (kind !== "add") rest.old--;
    if (kind !== "del") rest.new--;
    return {
      kind,
      text: kind === "ctx" ? line.replace(/^ /, "") : line.slice(1),
      ...(kind !== "add" && { oldNo: oldNo++ }),
      ...(kind !== "del" && { newNo: newNo++ }),
    };
  });
}

export interface LineCounts {
  add: number;
  del: number;
}

export function countDiffLines(unified: string): LineCounts {
  const counts = { add: 0, del: 0 };
  for (const { kind } of parseDiffRows(unified)) {
    if (kind === "add" || kind === "del") counts[kind]++;
  }
  return counts;
}

/** Whether the file was not there before the (first) change. */
export function isNewFileDiff(unified: string): boolean {
  const firstHunk = unified.search(/^@@/m);
  const header = firstHunk === -1 ? unified : unified.slice(0, firstHunk);
  return /^(?:--- \/dev\/null|new file)/m.test(header);
}
