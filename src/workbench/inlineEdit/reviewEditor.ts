/**
 * A proposed text in a code editor of its own, where every change can be accepted or refused. The file's own text
 * stays as it is until the user has decided: nothing half decided is ever saved.
 */

import type { editor } from "monaco-editor";
import { addActions } from "../../app/codeEditor/addActions.ts";
import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { replaceText } from "../../app/documents/textEdits.ts";
import { languageForPath } from "../../lib/languageIds.ts";
import { type LineDiffOp, lineDiff } from "../diff/lineDiff.ts";
import { composeReview, type HunkState, type ReviewHunk } from "./composeReview.ts";
import { REVIEW_SCHEME, refreshLenses, showLenses } from "./reviewLenses.ts";
import "./reviewEditor.css";

/**
 * Proposals may come many times while the answer grows. Each one resets the decisions, and
 * deciding has no effect until one has come with `isWhole` set.
 */
export interface ReviewEditor {
  focus(): void;
  /** Takes the proposal as far as it is known; decisions begin with the whole one. */
  propose(text: string, isWhole: boolean): void;
  decideAll(state: HunkState): void;
  /** With the decisions as they are. */
  text(): string;
  dispose(): void;
}

interface ReviewOptions {
  path: string;
  original: string;
  options: editor.IStandaloneEditorConstructionOptions;
}

/**
 * Gives each review an address of its own. Monaco refuses a second model at the same address,
 * which two reviews of one path would otherwise ask for.
 */
let count = 0;

export function openReview(
  monaco: CodeEditor,
  container: HTMLElement,
  { path, original, options }: ReviewOptions,
): ReviewEditor {
  count += 1;
  const uri = monaco.Uri.from({ scheme: REVIEW_SCHEME, path: `/${count}/${path}` });
  const model = monaco.editor.createModel(original, languageForPath(path), uri);
  const widget = monaco.editor.create(container, {
    ...options,
    model,
    readOnly: true,
    readOnlyMessage: { value: "Accept or reject the changes first." },
    codeLens: true,
  });
  // `runs` and `states` are the source, with one state for each run that is a change; `hunks` is
  // derived from them in `draw`. Whoever sets either has to call `draw`, or the lines and buttons
  // no longer fit the text.
  const marks = widget.createDecorationsCollection();
  let zones: string[] = [];
  let runs: LineDiffOp[] = [];
  let states: HunkState[] = [];
  let hunks: ReviewHunk[] = [];
  let isWhole = false;
  let isSeen = false;

  // The text is replaced first, because the marks and zones below are placed by line numbers of
  // the new text.
  const draw = () => {
    const review = composeReview(runs, states);
    hunks = review.hunks;
    replaceText(model, review.text);
    marks.set(hunks.flatMap(markOf));
    widget.changeViewZones((accessor) => {
      for (const id of zones) accessor.removeZone(id);
      zones = hunks.flatMap((hunk) => {
        // Old lines float above a change only while it is open. A rejected change has them in the
        // text itself, and a pure addition has none.
        if (hunk.state !== "pending" || hunk.removed.length === 0) return [];
        const domNode = removedLines(hunk.removed);
        // The zone's height is counted in editor lines, so its rows need the editor's font and
        // line height.
        widget.applyFontInfo(domNode);
        return accessor.addZone({
          afterLineNumber: hunk.startLine - 1,
          heightInLines: hunk.removed.length,
          domNode,
        });
      });
    });
    refreshLenses();
    const [first] = hunks;
    if (first && !isSeen) goTo(first);
  };
  const goTo = ({ startLine }: ReviewHunk) => {
    isSeen = true;
    const lineNumber = Math.min(startLine, model.getLineCount());
    widget.setPosition({ lineNumber, column: 1 });
    widget.revealLineInCenterIfOutsideViewport(lineNumber);
  };
  const decide = (index: number, state: HunkState) => {
    if (!isWhole || !hunks[index]) return;
    states = states.with(index, state);
    draw();
  };
  const atCursor = () => {
    const line = widget.getPosition()?.lineNumber ?? 1;
    return hunks.findLast(({ startLine }) => startLine <= line) ?? hunks[0];
  };
  const step = (by: 1 | -1) => {
    const present = atCursor()?.index ?? 0;
    // Adding the length keeps the index from going negative: of three changes, a step back from 0
    // gives (0 - 1 + 3) % 3 = 2. With no changes the index is NaN and nothing is found.
    const next = hunks[(present + by + hunks.length) % hunks.length];
    if (next) goTo(next);
  };
  const decideHere = (state: HunkState) => () => {
    const hunk = atCursor();
    if (!hunk) return;
    decide(hunk.index, state);
    // `decide` has drawn anew, so `hunks` already has the shifted line numbers. The search only
    // goes forward; if nothing further down is open, the cursor stays at the change just decided.
    // Deciding never alters how many changes there are.
    const open = hunks.slice(hunk.index).find((other) => other.state === "pending");
    goTo(open ?? (hunks[hunk.index] as ReviewHunk));
  };
  const { KeyCode, KeyMod } = monaco;
  const keys: [id: string, label: string, key: number, run: () => void][] = [
    ["accept", "Accept Change", KeyCode.KeyY, decideHere("accepted")],
    ["reject", "Reject Change", KeyCode.KeyN, decideHere("rejected")],
    ["next", "Next Change", KeyCode.F7, () => step(1)],
    ["previous", "Previous Change", KeyMod.Shift | KeyCode.F7, () => step(-1)],
  ];
  // Plain letters can serve as keys because the editor is read-only and takes no typing.
  addActions(
    widget,
    keys.map(([id, label, key, run]) => ({ id: `tarnwick.review.${id}`, label, keybindings: [key], run })),
  );

  const hideLenses = showLenses(monaco, uri.toString(), {
    hunks: () => (isWhole ? hunks : []),
    decide,
  });
  return {
    focus: () => widget.focus(),
    propose(text, whole) {
      isWhole = whole;
      // The text has moved while it was written.
      if (whole) isSeen = false;
      // Compared with the original, not with the proposal before, so the changes of a growing
      // answer don't add up.
      runs = lineDiff(original, text);
      states = runs.filter(({ kind }) => kind === "change").map(() => "pending");
      draw();
    },
    decideAll(state) {
      if (!isWhole) return;
      states = states.map(() => state);
      draw();
    },
    // Composed from the decisions, with "\n" line ends. A change that is still pending counts as
    // accepted, since only a rejected one shows its old lines.
    text: () => composeReview(runs, states).text,
    dispose() {
      hideLenses();
      widget.dispose();
      model.dispose();
    },
  };
}

const markOf = ({ state, startLine, lineCount }: ReviewHunk): editor.IModelDeltaDecoration[] =>
  state === "rejected" || lineCount === 0
    ? []
    : [
        {
          range: {
            startLineNumber: startLine,
            startColumn: 1,
            endLineNumber: startLine + lineCount - 1,
            endColumn: 1,
          },
          options: {
            isWholeLine: true,
            className: "idiff-add",
            linesDecorationsClassName: "idiff-add-gutter",
          },
        },
      ];

function removedLines(lines: readonly string[]): HTMLElement {
  const zone = document.createElement("div");
  zone.className = "idiff-zone";
  for (const line of lines) {
    const row = document.createElement("div");
    row.className = "idiff-zone-line";
    // An empty row would collapse and make the zone shorter than the height reserved for it, so a
    // blank line gets a no-break space.
    row.textContent = line || "\u00a0";
    zone.append(row);
  }
  return zone;
}
