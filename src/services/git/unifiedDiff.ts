/** Diffs of several files as git and GitHub print them, ready to be shown with line numbers. */
import { unquotePath } from "../../lib/gitNames.ts";

export interface DiffLine {
  type: "hunk" | "add" | "del" | "context";
  /** Without its sign; of a hunk the whole "@@" line. */
  text: string;
  oldLine?: number;
  newLine?: number;
}
export interface DiffFile {
  path: string;
  /** Differs from `path` for a rename or a copy. */
  oldPath: string;
  additions: number;
  deletions: number;
  binary: boolean;
  lines: DiffLine[];
}

const HUNK_PATTERN = /^@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/;
/** Names with odd characters stand in quotes. */
const FILE_PATTERN = /^diff --git (?:a\/(.+)|("a\/.+")) (?:b\/(.+)|("b\/.+"))$/;

const sidePath = (text: string, side: "a/" | "b/") => {
  // git ends a name that holds a blank with a tab.
  const path = unquotePath(text.replace(/\t$/, ""));
  return path.startsWith(side) ? path.slice(2) : path;
};

/** Both names are the same but for a rename, whose header tells them again: " b/" may be part of a name. */
function namesOf(header: string): [string, string] {
  const names = header.slice("diff --git ".length);
  const middle = (names.length - 1) / 2;
  const same = names.slice(2, middle);
  if (names === `a/${same} b/${same}`) return [same, same];
  const [, plainOld, quotedOld, plainNew, quotedNew] = FILE_PATTERN.exec(header) ?? [];
  return [plainOld ?? sidePath(quotedOld ?? "", "a/"), plainNew ?? sidePath(quotedNew ?? "", "b/")];
}

function startFile(header: string): DiffFile {
  const [oldPath, path] = namesOf(header);
  return {
    oldPath,
    path,
    additions: 0,
    deletions: 0,
    binary: false,
    lines: [],
  };
}

/** Reads what stands between a file's first line and its first hunk. */
function readHeaderLine(file: DiffFile, line: string): void {
  const [, end, name = ""] = /^(?:rename|copy) (from|to) (.+)$/.exec(line) ?? [];
  if (end) file[end === "from" ? "oldPath" : "path"] = unquotePath(name);
  else if (/^(?:Binary files|GIT binary)/.test(line)) file.binary = true;
  // A file that was created or deleted keeps the name of its first line.
  else if (line.endsWith("/dev/null")) return;
  else if (line.startsWith("--- ")) file.oldPath = sidePath(line.slice(4), "a/");
  else if (line.startsWith("+++ ")) file.path = sidePath(line.slice(4), "b/");
}

/** What stands before the first "diff --git" line is left out. */
export function parseUnifiedDiff(text: string): DiffFile[] {
  const files: DiffFile[] = [];
  let file: DiffFile | undefined;
  let oldLine = 0;
  let newLine = 0;
  for (const line of text.split("\n")) {
    if (line.startsWith("diff --git")) {
      file = startFile(line);
      files.push(file);
      continue;
    }
    if (!file) continue;
    const hunk = HUNK_PATTERN.exec(line);
    const content = line.slice(1);
    if (hunk) {
      oldLine = Number(hunk[1]);
      newLine = Number(hunk[2]);
      file.lines.push({ type: "hunk", text: line });
    } else if (file.lines.length === 0) {
      readHeaderLine(file, line);
    } else if (line.startsWith("+")) {
      file.lines.push({ type: "add", text: content, newLine: newLine++ });
      file.additions++;
    } else if (line.startsWith("-")) {
      file.lines.push({ type: "del", text: content, oldLine: oldLine++ });
      file.deletions++;
    } else if (line.startsWith(" ")) {
      file.lines.push({ type: "context", text: content, oldLine: oldLine++, newLine: newLine++ });
    }
  }
  return files;
}
