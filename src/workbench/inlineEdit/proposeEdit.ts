/** Asks the model to rewrite a part of a file, and tells how the whole file would read. */
import type { editor, IRange } from "monaco-editor";
import { languageForPath } from "../../lib/languageIds.ts";
import { streamEdit } from "../../services/controlPlane/index.ts";

/** Of the code editor: "\n" whatever the file has. */
const LF = 1;

export interface EditedPart {
  before: string;
  selection: string;
  after: string;
}

export function partOf(model: editor.ITextModel, range: IRange): EditedPart {
  const all = model.getFullModelRange();
  return {
    before: model.getValueInRange(all.setEndPosition(range.startLineNumber, range.startColumn), LF),
    selection: model.getValueInRange(range, LF),
    after: model.getValueInRange(all.setStartPosition(range.endLineNumber, range.endColumn), LF),
  };
}

export const wholeText = ({ before, selection, after }: EditedPart): string => before + selection + after;

/** While the answer grows, the lines that it hasn't reached yet stand as they were. */
export function textWhileWriting({ before, selection, after }: EditedPart, answer: string): string {
  const rest = selection.split("\n").slice(answer.split("\n").length);
  return before + [answer, ...rest].join("\n") + after;
}

/** The answer ends its last line where the selection does. Models mostly leave that out, and some add it. */
function withLineEndOf(selection: string, answer: string): string {
  const bare = answer.replace(/\n$/, "");
  return selection.endsWith("\n") ? `${bare}\n` : selection ? bare : answer;
}

export interface Proposal {
  text: string;
  isWhole: boolean;
}

/** Rejects when the model can't answer, or the signal ends the request. */
export async function proposeEdit(
  { instruction, path, part }: { instruction: string; path: string; part: EditedPart },
  show: (proposal: Proposal) => void,
  signal: AbortSignal,
): Promise<void> {
  const request = {
    instruction,
    file_path: path,
    language: languageForPath(path),
    selection: part.selection,
    full_file: wholeText(part),
  };
  let answer = "";
  for await (const piece of streamEdit(request, signal)) {
    answer += piece;
    show({ text: textWhileWriting(part, answer), isWhole: false });
  }
  signal.throwIfAborted();
  const text = part.before + withLineEndOf(part.selection, answer) + part.after;
  if (!answer || text === wholeText(part)) throw new Error("The answer changes nothing.");
  show({ text, isWhole: true });
}
