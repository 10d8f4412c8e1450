/** How the lines of each language are indented: what the widget, which knows brackets, leaves out. */
import type { languages } from "monaco-editor";

export interface IndentRules {
  /** What stands before the cursor when a line ends: the next one then stands further in. */
  opens?: RegExp;
  /** Rules for Enter where one step further in isn't all. */
  onEnter?: languages.OnEnterRule[];
  /** Lines that go back as soon as they are typed. */
  returns?: readonly Returning[];
}

interface Returning {
  typed: RegExp;
  /** The line to whose indentation the typed line goes back. */
  begins: RegExp;
  /** A line that begins something else, within which the typed line has nothing to go back to. */
  isInside?: RegExp;
  /** Like `isInside`, but only for the line just above. */
  isBelow?: RegExp;
}

/** The code editor's numbers for what Enter does to the indentation. */
const ACTION = { none: 0, indent: 1, indentOutdent: 2, outdent: 3 };

/** Projects differ in where the first one stands; the others follow it. */
const labels = (begins = /^\s*(?:case\b|default\s*:)/): IndentRules => ({
  opens: /^\s*(?:case\b.*|default\s*):\s*(?:\/\/.*)?$/,
  returns: [{ typed: /^\s*(?:case\b.*|default\s*):$/, begins, isInside: /[([{]\s*$/ }],
});
/** In some languages all of them stand below the "switch". */
const LABELS_AT_SWITCH = labels(/^\s*(?:case\b|default\s*:)|\b(?:switch|select)\b.*\{\s*$/);

const SHELL_BLOCK = /(?:^|[;&])\s*(?:then|do|else)(?:\s+#.*)?\s*$/;
const SHELL_CASE = /(?:^|[;&])\s*case\s.*\sin(?:\s+#.*)?\s*$/;
const SHELL_PATTERN = /^\s*\(?[^\s()#][^()]*\)/;

const RUBY_BLOCK =
  /^\s*(?:\w+\s*=\s*|(?:private|protected|public)\s+)?(?!def\s+[\w.?!]+(?:\(.*\))?\s+=\s)(?:begin|case|class|def|else|elsif|ensure|for|if|module|rescue|unless|until|when|while)\b(?!.*\b(?:end|then)\b)|\bdo(?:\s*\|[^|]*\|)?\s*$/;
const LUA_BLOCK = /\b(?:then|do|else|repeat)\s*$|\bfunction\b[^()]*\([^()]*\)\s*$/;

const PYTHON_BLOCK = /:\s*(?:#.*)?$/;

/** Makefiles are shown as shell scripts, but have rules of their own. */
export const isMakefile = (path: string) => /(?:^|\/)(?:(?:gnu)?makefile|[^/]*\.mk)$/i.test(path);
/** A target, whose commands follow, each after a tab. Special names such as ".PHONY" have none. */
export const MAKE_TARGET = /^(?!\.[A-Z])[^\s#:=][^#:=]*::?(?![:=])/;

/** The widget goes on with the lines of such comments in TypeScript only. */
export const DOC_COMMENTED = "c cpp java kotlin objective-c php scala swift".split(" ");
export const DOC_COMMENT: languages.IAutoClosingPairConditional = {
  open: "/**",
  close: " */",
  notIn: ["string"],
};
const DOC_BEGINNING = /^\s*\/\*\*(?!\/)(?:[^*]|\*(?!\/))*$/;
export const DOC_LINES: languages.OnEnterRule[] = [
  {
    beforeText: DOC_BEGINNING,
    afterText: /^\s*\*\/$/,
    action: { indentAction: ACTION.indentOutdent, appendText: " * " },
  },
  { beforeText: DOC_BEGINNING, action: { indentAction: ACTION.none, appendText: " * " } },
  {
    beforeText: /^(?:\t| {2})* \*(?: (?:[^*]|\*(?!\/))*)?$/,
    action: { indentAction: ACTION.none, appendText: "* " },
  },
  { beforeText: /^(?:\t| {2})* \*\/\s*$/, action: { indentAction: ACTION.none, removeText: 1 } },
];

export const INDENT_RULES: Record<string, IndentRules> = {
  ...Object.fromEntries(
    "typescript javascript c cpp objective-c csharp java apex dart php"
      .split(" ")
      .map((language) => [language, labels()]),
  ),
  go: LABELS_AT_SWITCH,
  swift: LABELS_AT_SWITCH,
  shell: {
    opens: new RegExp(`${SHELL_BLOCK.source}|${SHELL_CASE.source}`),
    onEnter: [
      {
        beforeText: new RegExp(`${SHELL_PATTERN.source}\\s*$`),
        // Elsewhere it is the end of a list or of a command.
        previousLineText: /(?:^|;[;&]|\sin|^\s*#.*)\s*$/,
        action: { indentAction: ACTION.indent },
      },
    ],
    returns: [
      { typed: /^\s*(?:fi|done|else|elif)$/, begins: SHELL_BLOCK },
      { typed: /^\s*esac$/, begins: SHELL_CASE },
      {
        typed: new RegExp(`${SHELL_PATTERN.source}$`),
        begins: SHELL_PATTERN,
        isInside: new RegExp(`${SHELL_CASE.source}|[(\\\\]\\s*$`),
      },
    ],
  },
  python: {
    opens:
      /^\s*(?:[)\]}]|(?:async|case|class|def|elif|else|except|finally|for|if|match|try|while|with)\b).*:\s*(?:#.*)?$/,
    onEnter: [
      {
        // Unless the statement goes on in the next line.
        beforeText: /^\s*(?:pass|break|continue|(?:return|raise)\b(?!.*[([{][^)\]}]*$)(?:.*[^\s,\\])?)\s*$/,
        action: { indentAction: ACTION.outdent },
      },
    ],
    returns: [
      { typed: /^\s*elif\b.*:$/, begins: /^\s*(?:if|elif)\b/, isInside: PYTHON_BLOCK },
      {
        typed: /^\s*else\s*:$/,
        begins: /^\s*(?:if|elif|for|async\s+for|while|except)\b/,
        isInside: PYTHON_BLOCK,
      },
      {
        typed: /^\s*(?:except\b.*|finally\s*):$/,
        begins: /^\s*(?:try|except|else)\b/,
        isInside: PYTHON_BLOCK,
      },
      { typed: /^\s*case\b.*:$/, begins: /^\s*case\b/, isInside: PYTHON_BLOCK },
    ],
  },
  ruby: {
    opens: RUBY_BLOCK,
    returns: [{ typed: /^\s*(?:end|else|elsif|ensure|rescue|when)$/, begins: RUBY_BLOCK }],
  },
  lua: {
    opens: LUA_BLOCK,
    returns: [{ typed: /^\s*(?:end|else|elseif|until)$/, begins: LUA_BLOCK }],
  },
  yaml: {
    onEnter: [
      // What belongs to an entry of a list stands below its first key, not below the dash.
      {
        beforeText: /^\s*- +[^\s#].*:(?:\s+[|>][\d+-]*)?\s*$/,
        action: { indentAction: ACTION.indent, appendText: "  " },
      },
      { beforeText: /^\s*- +[^\s#"'[{].*?:\s+\S/, action: { indentAction: ACTION.none, appendText: "  " } },
      { beforeText: /:\s+[|>][\d+-]*\s*$/, action: { indentAction: ACTION.indent } },
    ],
    returns: [
      {
        typed: /^\s*- $/,
        begins: /^\s*- (?!.*[|>][\d+-]*\s*$)/,
        isInside: /[|>][\d+-]*\s*$/,
        isBelow: /:\s*$/,
      },
    ],
  },
};
