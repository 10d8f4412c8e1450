/** Code blocks of an answer that name the file they are meant for. */
export interface ComposerEdit {
  /** As written in the answer. */
  path: string;
  /** The whole new text of the file. */
  content: string;
}

const FILE_PATH_PATTERN = /[\w./-]+\.[a-z0-9]+$/i;
const OPENING_FENCE = /^(`{3,})(.*)$/;
/** "// filepath: src/a.ts" */
const PATH_COMMENT = /^\s*(?:\/\/|#|<!--)\s*(?:filepath|path|file)\s*:\s*(.*?)\s*(?:-->)?\s*$/i;

/** "python src/app.py", "rust path=lib/util.rs" and "python:main.py" name a file; the first word is the language. */
export function pathFromInfoString(info: string): string | undefined {
  const [, ...words] = info.trim().split(/\s+/);
  const named = words
    .map((word) => word.replace(/^(?:path|file)=/, "").replace(/^:/, ""))
    .find((word) => FILE_PATH_PATTERN.test(word));
  if (named) return named;
  const parts = info.trim().split(":");
  return parts.length === 2 && FILE_PATH_PATTERN.test(parts[1] ?? "") ? parts[1] : undefined;
}

/** No path twice: the last block for a file counts, in the place of the first. */
export function extractFileCodeBlocks(answer: string): ComposerEdit[] {
  const found = new Map<string, string>();
  const lines = answer.split("\n");
  for (let at = 0; at < lines.length; at++) {
    const [, fence, info = ""] = OPENING_FENCE.exec(lines[at] ?? "") ?? [];
    if (!fence) continue;
    // A file that has fences in it stands between longer ones.
    const closing = new RegExp(`^\`{${fence.length},}\\s*$`);
    const length = lines.slice(at + 1).findIndex((line) => closing.test(line));
    const end = length === -1 ? lines.length : at + 1 + length;
    const edit = editOfBlock(info, lines.slice(at + 1, end));
    if (edit) found.set(edit.path, edit.content);
    at = end;
  }
  return [...found].map(([path, content]) => ({ path, content }));
}

function editOfBlock(info: string, body: string[]): ComposerEdit | null {
  const path = pathFromInfoString(info);
  if (path) return { path, content: body.join("\n").replace(/\n$/, "") };
  const commented = PATH_COMMENT.exec(body[0] ?? "")?.[1]?.trim();
  if (!commented || !FILE_PATH_PATTERN.test(commented)) return null;
  return { path: commented, content: body.slice(1).join("\n").replace(/\n$/, "") };
}
