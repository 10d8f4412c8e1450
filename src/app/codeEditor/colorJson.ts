import type { languages } from "monaco-editor";
import type { CodeEditor } from "./loadCodeEditor.ts";

const JSON_TEXT: languages.IMonarchLanguage = {
  tokenPostfix: ".json",
  tokenizer: {
    root: [
      [/"(?:[^"\\]|\\.)*"(?=\s*:)/, "string.key"],
      [/"(?:[^"\\]|\\.)*"?/, "string.value"],
      [/-?\d+(?:\.\d+)?(?:[eE][-+]?\d+)?/, "number"],
      [/\b(?:true|false|null)\b/, "keyword"],
      [/[{}]/, "delimiter.bracket"],
      [/[[\]]/, "delimiter.array"],
      [/,/, "delimiter.comma"],
      [/:/, "delimiter.colon"],
      [/\/\/.*/, "comment.line"],
      [/\/\*/, "comment.block", "@comment"],
    ],
    comment: [
      [/\*\//, "comment.block", "@pop"],
      [/[^*]+|\*/, "comment.block"],
    ],
  },
};

/**
 * Of all languages, the widget's own colours for JSON alone know no longest line. In packed data, which are a single one,
 * each letter then took seconds.
 */
export function colorJson({ json: { jsonDefaults }, languages }: CodeEditor): void {
  jsonDefaults.setModeConfiguration({ ...jsonDefaults.modeConfiguration, tokens: false });
  languages.setMonarchTokensProvider("json", JSON_TEXT);
}
