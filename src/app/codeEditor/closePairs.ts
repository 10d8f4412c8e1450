import type { editor as Editor, IPosition } from "monaco-editor";
import type { CodeEditor } from "./loadCodeEditor.ts";
import { isAwaited, lacksEnd, type Typing } from "./typing.ts";

/** Languages that put letters before a string, as in f"…", and what they put there. */
const PREFIXING = ["python", "c", "cpp", "rust", "scala", "sql", "mysql", "pgsql"];
const PREFIX = /(?<!\w)(?:[bcflnrstuex]|br|rb|fr|rf|tr|rt|ur|u8)$/i;

function followsWord(model: Editor.ITextModel, before: string): boolean {
  return (
    /[\p{L}\p{N}_]$/u.test(before) && !(PREFIXING.includes(model.getLanguageId()) && PREFIX.test(before))
  );
}

/** What a closer may stand before: the end of the line, a blank, other closers, or the end of a template or a tag. */
const ROOM = /^(?:$|[\s;:,=}\])>]|\.(?!\.?\/)|`[^`]*$|<\/|\/>)/;
const OPENING = ["'", '"', "`", "(", "[", "{", "Dead"];
const CLOSING = ["'", '"', "`", ")", "]", "}"];

/** What is known of the text at a place; the widget's types leave it out. */
interface Tokenized extends Editor.ITextModel {
  tokenization: { getTokenTypeIfInsertingCharacter(line: number, column: number, character: string): number };
}
const STRING = 2;
const WHOLE_STRING = /\\.|(["'`])(?:\\.|(?!\1)[^\\])*\1/g;
const APOSTROPHE = /\b'\b/g;

/** To the widget all of a shell's "$(…)" is a variable, whatever strings are in there. */
const isString = (model: Editor.ITextModel, { lineNumber, column }: IPosition) =>
  model.getLanguageId() === "shell" ||
  (model as Tokenized).tokenization.getTokenTypeIfInsertingCharacter(lineNumber, column, "a") === STRING;

/** Of a line's beginning: it goes on in a string that begins there. */
const BEGUN_STRING = /["`]|(?<!\w)'/;

/** Where a quote ends a string or belongs to it. Some languages call text without quotes a string as well. */
function isQuoted(model: Editor.ITextModel, position: IPosition, before: string): boolean {
  const unfinished = before.replace(WHOLE_STRING, "");
  // After a backslash, or as a single letter, it is one anywhere.
  return /(?:\\|(?<!\w)')$/.test(unfinished) || (isString(model, position) && BEGUN_STRING.test(unfinished));
}

const hasOpenQuote = (text: string, quote: string) =>
  text.replace(WHOLE_STRING, "").replace(APOSTROPHE, "").includes(quote);

/**
 * Whether a closer right behind is the one that is typed, and not that of something else: of the call around it, or the
 * beginning of the next string.
 */
function isThere(
  model: Editor.ITextModel,
  position: IPosition,
  [before, after]: [string, string],
  key: string,
) {
  if (!/["'`]/.test(key)) return !lacksEnd(model, position, key);
  const isInString = isString(model, position) || BEGUN_STRING.test(before.replace(WHOLE_STRING, ""));
  return before.endsWith(key) || (isInString && !hasOpenQuote(after.slice(1), key));
}

/** Whoever writes the beginning of a block or a string anew, or splits one, finds its end further down or along the line. */
const isEndedBelow = (model: Editor.ITextModel, position: IPosition, after: string, key: string) =>
  /["'`]/.test(key) ? hasOpenQuote(after, key) : isAwaited(model, position, key);

/** The widget knows a regular expression only once it has ended. No other slash stands behind these. */
const OPEN_EXPRESSION = /(?:=>?|[(,:!&|?[]|\breturn)\s*\/(?![/*])(?:\\.|[^\\/])*$/;

/** Brackets and quotes there are letters to be found, which needn't be in pairs. */
const isInExpression = (model: Editor.ITextModel, before: string) =>
  /^(?:type|java)script$/.test(model.getLanguageId()) && OPEN_EXPRESSION.test(before);

/**
 * Brackets and quotes close as they are typed, but not right before code: whoever puts some around it closes them behind it.
 * After a word a quote is an apostrophe, as in "it's" in the text of a page, and a second one would stay there.
 */
export function closePairs({ editor }: CodeEditor): void {
  editor.onDidCreateEditor((widget) => {
    const decide = (key: string) => {
      const [model, position] = [widget.getModel(), widget.getPosition()];
      if (!model || !position) return;
      const line = model.getLineContent(position.lineNumber);
      const [before, after] = [line.slice(0, position.column - 1), line.slice(position.column - 1)];
      if (after.startsWith(key) && CLOSING.includes(key))
        // Those that the widget has added itself are typed over in any case.
        widget.updateOptions({
          autoClosingOvertype: isThere(model, position, [before, after], key) ? "always" : "auto",
        });
      if (!OPENING.includes(key)) return;
      const room = ROOM.test(after) ? "always" : "beforeWhitespace";
      const closes =
        isInExpression(model, before) || isEndedBelow(model, position, after, key) ? "never" : room;
      // The widget's own rule of the language knows words; "always" doesn't ask it.
      const closesQuotes = closes === "always" && followsWord(model, before) ? "languageDefined" : closes;
      widget.updateOptions({
        autoClosingBrackets: closes,
        autoClosingQuotes: isQuoted(model, position, before) ? "never" : closesQuotes,
      });
    };
    (widget as typeof widget & Typing).onWillType(decide);
    // With it a letter begins that is typed in two steps.
    widget.onKeyDown(({ browserEvent: { key } }) => key === "Dead" && decide(key));
  });
}
