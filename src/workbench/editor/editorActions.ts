/** What the workbench adds to the code editor's own commands, keys and context menu. */

import type { editor, IRange } from "monaco-editor";
import { addActions } from "../../app/codeEditor/addActions.ts";
import { formatDocument } from "../../app/codeEditor/formatter.ts";
import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { askText } from "../../app/controls/askText.ts";
import { showToast } from "../../app/notices/notices.ts";
import { createIssue } from "../../services/git/issues.ts";
import { openExternalUrl } from "../../services/openExternal.ts";

/**
 * What the actions ask of the pane around the widget. Path and root are functions, so they are
 * read when an action runs and not when it is added.
 */
interface Host {
  path(): string;
  root(): string;
  editInline(range: IRange): void;
}

/**
 * Builds the list of actions for one widget and hands it to addActions in one go. The key codes
 * and the lookup of markers come from the loaded editor, which is why it is passed in and only its
 * types are imported.
 */
export function addEditorActions(
  { KeyMod, KeyCode, editor: api }: CodeEditor,
  widget: editor.IStandaloneCodeEditor,
  host: Host,
): void {
  // Runs one of the editor's own commands under another id, label and key, in the widget where the
  // action was called.
  const passOn = (action: string) => (target: editor.ICodeEditor) =>
    target.trigger("workbench", action, null);
  const actions: editor.IActionDescriptor[] = [
    {
      id: "varo.inlineEdit",
      label: "Edit with AI",
      keybindings: [KeyMod.CtrlCmd | KeyCode.KeyK],
      contextMenuGroupId: "1_modification",
      contextMenuOrder: 0,
      run: (target) => {
        const model = target.getModel();
        const selection = target.getSelection();
        if (!model || !selection) return;
        const line = selection.startLineNumber;
        host.editInline(
          selection.isEmpty()
            ? {
                startLineNumber: line,
                startColumn: 1,
                endLineNumber: line,
                endColumn: model.getLineMaxColumn(line),
              }
            : selection,
        );
      },
    },
    {
      id: "varo.formatDocument",
      label: "Format Document (Workspace)",
      keybindings: [KeyMod.Shift | KeyMod.Alt | KeyCode.KeyF],
      run: formatDocument,
    },
    {
      id: "varo.jumpToNextEdit",
      label: "Varo-Tab: Jump to Next Edit",
      keybindings: [KeyMod.CtrlCmd | KeyMod.Shift | KeyCode.Period],
      run: (target) => jumpToNextProblem(api, target),
    },
    {
      id: "varo.gotoDefinition",
      label: "Go to Definition (Workspace)",
      keybindings: [KeyMod.CtrlCmd | KeyCode.F12],
      run: passOn("editor.action.revealDefinition"),
    },
    {
      id: "varo.renameSymbol",
      label: "Rename Symbol (LSP)",
      keybindings: [KeyMod.Shift | KeyCode.F2],
      run: passOn("editor.action.rename"),
    },
    {
      id: "varo.createIssueFromSelection",
      label: "Create GitHub Issue from Selection",
      precondition: "editorHasSelection",
      contextMenuGroupId: "9_cutcopypaste",
      contextMenuOrder: 3,
      run: (target) => createIssueFromSelection(target, host),
    },
  ];
  addActions(widget, actions);
}

/** The next one after the cursor, or the first of all. */
function jumpToNextProblem(api: CodeEditor["editor"], widget: editor.ICodeEditor): void {
  const [model, cursor] = [widget.getModel(), widget.getPosition()];
  if (!model || !cursor) return;
  // Sorted by line, then by column, because the search below takes the first marker that fits and
  // falls back on the first of the list.
  const markers = api
    .getModelMarkers({ resource: model.uri })
    .sort((a, b) => a.startLineNumber - b.startLineNumber || a.startColumn - b.startColumn);
  const isAfter = ({ startLineNumber: line, startColumn: column }: editor.IMarker) =>
    line > cursor.lineNumber || (line === cursor.lineNumber && column > cursor.column);
  const next = markers.find(isAfter) ?? markers[0];
  if (!next) return;
  widget.setPosition({ lineNumber: next.startLineNumber, column: next.startColumn });
  widget.revealLineInCenter(next.startLineNumber);
  widget.focus();
  // Comes after the move, because the suggestion is asked for at the cursor.
  widget.trigger("workbench", "editor.action.inlineSuggest.trigger", null);
}

/**
 * Takes the text and its line numbers before the question is asked, so a selection that changes
 * while the user types a title doesn't alter them.
 */
async function createIssueFromSelection(
  widget: editor.ICodeEditor,
  host: Pick<Host, "path" | "root">,
): Promise<void> {
  const selection = widget.getSelection();
  const text = selection && widget.getModel()?.getValueInRange(selection).trim();
  // No selection, no model and a selection of nothing but blanks all end here.
  if (!text) return;
  // The text is trimmed, so its first line holds something; at most 80 characters of it go along
  // with the question.
  const title = await askText("Issue title:", text.split("\n")[0]?.slice(0, 80));
  if (!title) return;
  const lines = `${selection.startLineNumber}–${selection.endLineNumber}`;
  // At most 2000 characters of the text go into the issue. The line numbers are those of the
  // selection before trimming, so they may count blank lines at its edges.
  const body = `\`\`\`\n${text.slice(0, 2000)}\n\`\`\`\n\nFrom \`${host.path()}\` lines ${lines}`;
  const { ok, output, url } = await createIssue(title, body, host.root());
  // A failure shows the output that came back; after a success the button to open the issue
  // appears only if there is a url.
  if (!ok) showToast({ kind: "error", text: `The issue could not be created. ${output.trim()}` });
  else
    showToast({
      kind: "ok",
      text: "The issue was created.",
      ...(url && { action: { label: "Open", run: () => void openExternalUrl(url) } }),
    });
}
