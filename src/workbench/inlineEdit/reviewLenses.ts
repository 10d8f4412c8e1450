/** The lines of buttons above each change that is under review. */
import type { languages } from "monaco-editor";
import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { createListeners } from "../../lib/listeners.ts";
import type { HunkState, ReviewHunk } from "./composeReview.ts";

/**
 * Asked anew whenever the buttons are built, so `hunks` has to answer with the present state, and
 * with none while deciding isn't possible yet.
 */
interface ReviewedText {
  hunks(): readonly ReviewHunk[];
  decide(index: number, state: HunkState): void;
}

export const REVIEW_SCHEME = "tarnwick-review";
const DECIDE = "tarnwick.review.decide";

const CHOICES: Record<HunkState, [title: string, state: HunkState][]> = {
  pending: [
    ["$(check) Accept", "accepted"],
    ["$(x) Reject", "rejected"],
  ],
  accepted: [["Accepted · Reject instead", "rejected"]],
  rejected: [["Rejected · Accept instead", "accepted"]],
};

/** By the address of the text. */
const reviews = new Map<string, ReviewedText>();
const changes = createListeners();
/**
 * Commands and providers are registered with Monaco as a whole, not with one editor. A second
 * registration would show the buttons twice, so one provider serves all reviews and finds the
 * right one by its address.
 */
let isRegistered = false;

export const refreshLenses = changes.notify;

/** Answers the function that takes the buttons away. */
export function showLenses(monaco: CodeEditor, uri: string, review: ReviewedText): () => void {
  if (!isRegistered) register(monaco);
  isRegistered = true;
  reviews.set(uri, review);
  return () => {
    reviews.delete(uri);
    // Makes the editor ask again; the address is gone from the map by then, so the answer is
    // empty.
    changes.notify();
  };
}

function register({ languages, editor }: CodeEditor): void {
  // The arguments are those that the button carries below. A click on a button whose review has
  // closed finds no entry and does nothing.
  editor.registerCommand(DECIDE, (_accessor, uri: string, index: number, state: HunkState) =>
    reviews.get(uri)?.decide(index, state),
  );
  const provider: languages.CodeLensProvider = {
    onDidChange: (listener) => ({ dispose: changes.add(() => listener(provider)) }),
    provideCodeLenses(model) {
      const uri = model.uri.toString();
      const lenses = (reviews.get(uri)?.hunks() ?? []).flatMap(({ index, state, startLine }) => {
        // A deletion at the end of the text starts one line past it, so its buttons go to the last
        // line.
        const line = Math.min(startLine, model.getLineCount());
        const range = { startLineNumber: line, startColumn: 1, endLineNumber: line, endColumn: 1 };
        // Choices with the same range stand side by side on one line. `next` is the state that the
        // click leads to, not the present one.
        return CHOICES[state].map(([title, next]) => ({
          range,
          command: { id: DECIDE, title, arguments: [uri, index, next] },
        }));
      });
      return { lenses, dispose() {} };
    },
  };
  languages.registerCodeLensProvider({ scheme: REVIEW_SCHEME }, provider);
}
