import type { editor as Editor, IPosition, languages as Languages } from "monaco-editor";
import { escapeRegExp } from "../../lib/escapeRegExp.ts";
import {
  DOC_COMMENT,
  DOC_COMMENTED,
  DOC_LINES,
  INDENT_RULES,
  type IndentRules,
  isMakefile,
  MAKE_TARGET,
} from "./indentRules.ts";
import type { CodeEditor } from "./loadCodeEditor.ts";
import { openingOf, type Typing } from "./typing.ts";

/**
 * At the end of a line that begins with it, or after its attributes on lines of their own. An arrow ends no tag, and some
 * tags have nothing in them.
 */
const OPENING_TAG =
  /^\s*(?:return\s+)?(?:<(?!(?:area|base|br|col|embed|hr|img|input|link|meta|source|track|wbr)\b)[\w:.-]*(?:\s(?:[^<>]|=>)*)?(?<![/=]))?>$/;
const CLOSING_TAG = /^\s*<\/([\w:.-]*)>$/;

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

/** Of the tag that ends the text. */
function indentationOfTag(model: Editor.ITextModel, lineNumber: number, name: string): string | undefined {
  const before = { startLineNumber: 1, startColumn: 1, endLineNumber: lineNumber, endColumn: 1 };
  return indentationOfOpening(model.getValueInRange(before), name);
}

/** Of what the line goes on with or ends, unless somebody has moved the line by hand. */
function indentationOfBeginning(
  model: Editor.ITextModel,
  lineNumber: number,
  { begins, isInside, isBelow }: NonNullable<IndentRules["returns"]>[number],
): string | undefined {
  let column = model.getLineFirstNonWhitespaceColumn(lineNumber);
  let isNext = true;
  for (let above = lineNumber - 1; above > 0; above--) {
    const found = model.getLineFirstNonWhitespaceColumn(above);
    if (found === 0 || (found >= column && !isNext)) continue;
    if (found > column) return undefined;
    const text = model.getLineContent(above);
    if (isNext && isBelow?.test(text)) return undefined;
    if (begins.test(text)) return text.slice(0, found - 1);
    if (isInside?.test(text)) return undefined;
    column = found;
    isNext = false;
  }
  return undefined;
}

/** Of the line whose last bracket is closed at the position. */
function indentationOfBracket(model: Editor.ITextModel, closing: IPosition): string | undefined {
  const opening = openingOf(model, closing);
  return opening && /^\s*/.exec(model.getLineContent(opening.lineNumber))?.[0];
}

/** A word that ended a block when it stood there alone, as "fi" did before it became "file". */
const GOES_ON = /\w[\w=-]$/;

function followTyping(widget: Editor.ICodeEditor, commented: ReadonlyMap<string, RegExp>): void {
  let moved: { lineNumber: number; from: string } | undefined;
  const indent = (lineNumber: number, now: string, text: string | undefined) => {
    if (text === undefined || text === now) return;
    const range = {
      startLineNumber: lineNumber,
      startColumn: 1,
      endLineNumber: lineNumber,
      endColumn: now.length + 1,
    };
    widget.executeEdits("indentTyped", [{ range, text }]);
    moved = { lineNumber, from: now };
  };
  (widget as typeof widget & Typing).onDidType((text) => {
    const [model, position] = [widget.getModel(), widget.getPosition()];
    if (!model || !position) return;
    const { lineNumber, column } = position;
    const line = model.getLineContent(lineNumber);
    const typed = line.slice(0, column - 1);
    const [now = ""] = /^\s*/.exec(typed) ?? [];
    if (text === "\n" && typed === "" && isMakefile(model.uri.path)) {
      if (MAKE_TARGET.test(model.getLineContent(lineNumber - 1)))
        widget.trigger("indentTyped", "type", { text: "\t" });
      return;
    }
    const before = moved;
    moved = undefined;
    // The widget does this only for those that are typed, at one cursor and before nothing that opens others.
    if (text === "\n" && /^[\])}]/.test(line.slice(column - 1))) {
      const outer = indentationOfBracket(model, position);
      const cursors = widget.getSelections() ?? [];
      const isCommented = commented.get(model.getLanguageId())?.test(model.getLineContent(lineNumber - 1));
      if (!isCommented || cursors.length > 1) return indent(lineNumber, now, outer);
      // It was added before the comment, and stood in there.
      const range = {
        startLineNumber: lineNumber,
        startColumn: column,
        endLineNumber: lineNumber,
        endColumn: column,
      };
      widget.executeEdits("indentTyped", [{ range, text: `\n${outer ?? ""}` }], cursors);
      return;
    }
    if (/^[\])}]$/.test(text)) {
      for (const cursor of widget.getSelections() ?? []) {
        const closing = { lineNumber: cursor.positionLineNumber, column: cursor.positionColumn - 1 };
        const blank = model.getLineContent(closing.lineNumber).slice(0, closing.column - 1);
        if (!blank.trim()) indent(closing.lineNumber, blank, indentationOfBracket(model, closing));
      }
    }
    const [, name] = (text === ">" && CLOSING_TAG.exec(typed)) || [];
    const returning = INDENT_RULES[model.getLanguageId()]?.returns?.find((one) => one.typed.test(typed));
    if (name !== undefined) indent(lineNumber, now, indentationOfTag(model, lineNumber, name));
    else if (returning) indent(lineNumber, now, indentationOfBeginning(model, lineNumber, returning));
    else if (before?.lineNumber === lineNumber && GOES_ON.test(typed)) indent(lineNumber, now, before.from);
  });
}

/** A bracket at the end of a line that goes on in a comment only. */
function commentedBracket({ comments }: Languages.LanguageConfiguration): RegExp | undefined {
  const line = comments?.lineComment;
  const sign = typeof line === "string" ? line : line?.comment;
  return sign ? new RegExp(`[([{]\\s+${escapeRegExp(sign)}`) : undefined;
}

/** The widget knows brackets. Tags and words open and close as well, and a tag closes where it was opened. */
export function indentTyped({ editor, languages }: CodeEditor): void {
  const configure = languages.setLanguageConfiguration;
  const { Indent, IndentOutdent } = languages.IndentAction;
  const tags: Languages.OnEnterRule[] = [
    { beforeText: OPENING_TAG, afterText: /^<\//, action: { indentAction: IndentOutdent } },
    { beforeText: OPENING_TAG, action: { indentAction: Indent } },
  ];
  const commented = new Map<string, RegExp>();
  const configureAll: typeof configure = (language, configuration) => {
    const { opens, onEnter = [] } = INDENT_RULES[language] ?? {};
    const isDocumented = DOC_COMMENTED.includes(language);
    const bracket = commentedBracket(configuration);
    if (bracket) commented.set(language, bracket);
    const onEnterRules = [
      ...onEnter,
      ...(opens ? [{ beforeText: opens, action: { indentAction: Indent } }] : []),
      ...(isDocumented ? DOC_LINES : []),
      ...(bracket ? [{ beforeText: bracket, action: { indentAction: Indent } }] : []),
      ...(configuration.onEnterRules ?? []),
      ...(/^(?:typescript|javascript|html|handlebars|razor)$/.test(language) ? tags : []),
    ];
    return configure(language, {
      ...configuration,
      ...(onEnterRules.length > 0 && { onEnterRules }),
      ...(isDocumented && { autoClosingPairs: [...(configuration.autoClosingPairs ?? []), DOC_COMMENT] }),
    });
  };
  Object.assign(languages, { setLanguageConfiguration: configureAll });
  editor.onDidCreateEditor((widget) => followTyping(widget, commented));
}
