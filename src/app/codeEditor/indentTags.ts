import type { editor as Editor, languages as Languages } from "monaco-editor";
import type { CodeEditor } from "./loadCodeEditor.ts";

/** The widget's types leave it out. */
interface Typing {
  onDidType(listener: (text: string) => void): void;
}

/** At the end of a line that begins with it, or after its attributes on lines of their own. An arrow ends no tag. */
const OPENING_TAG = /^\s*(?:return\s+)?(?:<[\w:.-]*(?:\s(?:[^<>]|=>)*)?(?<![/=]))?>$/;
const CLOSING_TAG = /^(\s*)<\/([\w:.-]*)>$/;

/** What stands before the line in which the tag begins that is closed at the end of this text. */
function indentationOfOpening(text: string, name: string): string | undefined {
  const begun: number[] = [];
  const tag = new RegExp(`<(/?)${name.replaceAll(".", "\\.")}(?:\\s(?:[^<>]|=>)*?)?(/?)(?<!=)>`, "g");
  for (const { 1: closes, 2: isWhole, index } of text.matchAll(tag)) {
    if (closes) begun.pop();
    else if (!isWhole) begun.push(index);
  }
  const opening = begun.at(-1);
  return opening === undefined
    ? undefined
    : /^\s*/.exec(text.slice(text.lastIndexOf("\n", opening - 1) + 1, opening))?.[0];
}

function alignClosingTag(widget: Editor.ICodeEditor): void {
  const [model, position] = [widget.getModel(), widget.getPosition()];
  if (!model || !position) return;
  const { lineNumber, column } = position;
  const [, indentation = "", name] =
    CLOSING_TAG.exec(model.getLineContent(lineNumber).slice(0, column - 1)) ?? [];
  if (name === undefined) return;
  const before = model.getValueInRange({
    startLineNumber: 1,
    startColumn: 1,
    endLineNumber: lineNumber,
    endColumn: 1,
  });
  const text = indentationOfOpening(before, name);
  if (text === undefined || text === indentation) return;
  const range = {
    startLineNumber: lineNumber,
    startColumn: 1,
    endLineNumber: lineNumber,
    endColumn: indentation.length + 1,
  };
  widget.executeEdits("indentTags", [{ range, text }]);
}

/** The widget knows brackets. In components tags indent as well, and everywhere they close where they were opened. */
export function indentTags({ editor, languages }: CodeEditor): void {
  const configure = languages.setLanguageConfiguration;
  const { Indent, IndentOutdent } = languages.IndentAction;
  const rules: Languages.OnEnterRule[] = [
    { beforeText: OPENING_TAG, afterText: /^<\//, action: { indentAction: IndentOutdent } },
    { beforeText: OPENING_TAG, action: { indentAction: Indent } },
  ];
  const withTags: typeof configure = (language, configuration) =>
    configure(
      language,
      /^(type|java)script$/.test(language)
        ? { ...configuration, onEnterRules: [...(configuration.onEnterRules ?? []), ...rules] }
        : configuration,
    );
  Object.assign(languages, { setLanguageConfiguration: withTags });
  editor.onDidCreateEditor((widget) => {
    (widget as typeof widget & Typing).onDidType((text) => text === ">" && alignClosingTag(widget));
  });
}
