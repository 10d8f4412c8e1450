/**
 * The list of offers comes up unasked while somebody types, and Enter and Tab are also keys of the text. What was typed
 * counts: a word that is whole stays as it is, and only what goes on from its letters is taken.
 */
import type { editor as Editor, IPosition, languages } from "monaco-editor";
import type { CodeEditor } from "./loadCodeEditor.ts";

export function keepTypedWords(editor: CodeEditor): void {
  selectNone(editor);
  keepEnter(editor);
}

const PROSE = ["markdown", "mdx", "restructuredtext", "plaintext"];

/**
 * Offers may lack the word that was typed. One is taken once somebody has moved to it: always in prose, and in code after
 * a word that the language itself has, as "fi" would become "file" and "static" the name of some class.
 */
function selectNone({ editor }: CodeEditor): void {
  const isKeyword = (word: string, language: string) => {
    try {
      return Boolean(editor.tokenize(word, language)[0]?.[0]?.type.startsWith("keyword"));
    } catch {
      // It ends a block, as Ruby's "end" does, and here is none.
      return true;
    }
  };
  const endsInKeyword = (model: Editor.ITextModel, { lineNumber, column }: IPosition) => {
    const [, word] = /(?:^|\s)(\w+)$/.exec(model.getLineContent(lineNumber).slice(0, column - 1)) ?? [];
    return word !== undefined && isKeyword(word, model.getLanguageId());
  };
  editor.onDidCreateEditor((widget) => {
    let mode = "";
    const follow = () => {
      const [model, position] = [widget.getModel(), widget.getPosition()];
      if (!model || !position) return;
      const language = model.getLanguageId();
      const keeps = PROSE.includes(language) || endsInKeyword(model, position);
      const selectionMode = keeps ? "never" : "always";
      if (selectionMode === mode) return;
      mode = selectionMode;
      widget.updateOptions({ suggest: { selectionMode } });
    };
    widget.onDidChangeModel(follow);
    widget.onDidChangeModelLanguage(follow);
    widget.onDidChangeModelContent(follow);
  });
}

/** What is looked at of the list of offers; the widget's types leave it out. */
interface Offers {
  model: { state: number };
  widget: { value: { getFocusedItem(): FocusedOffer | undefined } };
}
interface FocusedOffer {
  item: {
    textLabel: string;
    completion: Pick<languages.CompletionItem, "additionalTextEdits" | "filterText" | "insertText" | "kind">;
    editStart: IPosition;
  };
}
const CAME_UNASKED = 2;

/**
 * Enter takes what goes on from the letters that were typed, and ends the line when all of it is there. Something else that
 * only resembles them, as "UserActivation" does a new "user", is taken with Tab, or once somebody has moved to it. So are
 * words gathered from the text: nobody knows whether the typed one is whole, and "i" would become "id".
 */
function keepEnter({ editor, languages, KeyCode }: CodeEditor): void {
  const goesOn = (typed: string, { completion, textLabel }: FocusedOffer["item"]) => {
    const offered = completion.filterText ?? textLabel;
    return offered.startsWith(typed.slice(0, 1)) && offered.toLowerCase().startsWith(typed.toLowerCase());
  };
  const moves = [KeyCode.UpArrow, KeyCode.DownArrow, KeyCode.PageUp, KeyCode.PageDown];
  editor.onDidCreateEditor((widget) => {
    let hasMoved = false;
    widget.onKeyDown(({ keyCode }) => {
      const isChosen = hasMoved;
      hasMoved = moves.includes(keyCode);
      if (keyCode !== KeyCode.Enter || isChosen) return;
      const offers = widget.getContribution("editor.contrib.suggestController") as unknown as Offers | null;
      const position = widget.getPosition();
      const model = widget.getModel();
      const focused = offers?.model.state === CAME_UNASKED && offers.widget.value.getFocusedItem();
      if (!model || !position || !focused) return;
      const { completion, editStart } = focused.item;
      const typed = model
        .getLineContent(position.lineNumber)
        .slice(editStart.column - 1, position.column - 1);
      const isGathered = completion.kind === languages.CompletionItemKind.Text;
      const isThere = completion.insertText === typed && !completion.additionalTextEdits;
      if (isGathered || isThere || !goesOn(typed, focused.item))
        widget.trigger("keyboard", "hideSuggestWidget", null);
    });
  });
}
