/** In the code editor: what "#12" and "@ada" mean on GitHub, and issues made of TODO comments. */

import type { editor, Position } from "monaco-editor";
import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { documentOfModel } from "../../app/documents/documents.ts";
import { showToast } from "../../app/notices/notices.ts";
import { clip } from "../../lib/format/clip.ts";
import { createIssue } from "../../services/git/issues.ts";
import { loadEditorSettings } from "../../services/settings/editorSettings.ts";
import {
  issueByNumber,
  issueHover,
  knownAssignees,
  openIssues,
  userByLogin,
  userHover,
} from "./githubLookups.ts";
import { withoutPictures } from "./strangersText.ts";

/**
 * Ties the quick fix to its handler: both must name the same command.
 */
const CREATE_ISSUE = "tarnwick.createIssueFromComment";
const MAX_OFFERED = 100;

/**
 * A lookup without a result passes through as it is, and `provideHover` then shows nothing.
 */
const hoverOfIssue = async (number: string) => {
  const issue = await issueByNumber(number);
  return issue && issueHover(issue);
};
const hoverOfUser = async (login: string) => {
  const user = await userByLogin(login);
  return user && userHover(user);
};

/** The first that covers the place decides. */
const REFERENCES: [pattern: RegExp, hover: (name: string) => Promise<string | null>][] = [
  [/https?:\/\/github\.com\/[^/\s]+\/[^/\s]+\/(?:issues|pull)\/(\d+)/g, hoverOfIssue],
  [/#(\d+)/g, hoverOfIssue],
  [/@([a-z\d][a-z\d-]{0,38})/gi, hoverOfUser],
];

const MARKER = /\b(?:TODO|FIXME|BUG|HACK|ISSUE|XXX)\b[:\s-]*(.*)/i;

/** What a comment says is to be done; "" when it says nothing. */
const titleOfTodo = (line: string): string =>
  MARKER.exec(line)?.[1]?.trim().replace(/\*\/$/, "").trim() ?? "";

/** Where the comment's text ends in its line: what follows may be code. */
export const endOfComment = (line: string): number => /\s*(\*\/|-->)?\s*$/.exec(line)?.index ?? line.length;

/**
 * The setting is read at every request, so switching it takes effect without registering again.
 * Each call would add another set of providers, so this must run once per window.
 */
export function registerGitHubReferences(monaco: CodeEditor): void {
  const { languages } = monaco;
  const isOn = () => loadEditorSettings().githubReferences;

  languages.registerHoverProvider("*", {
    async provideHover(model, { lineNumber, column }) {
      if (!isOn()) return null;
      const line = model.getLineContent(lineNumber);
      for (const [pattern, hover] of REFERENCES) {
        // `matchAll` works on a copy of the pattern, so the shared ones keep no position between
        // hovers. It throws for a pattern without the `g` flag.
        for (const match of line.matchAll(pattern)) {
          // Columns count from 1, and the end is the one after the last character: "#12" in "see
          // #12" has index 4 and spans columns 5 to 8.
          const [startColumn, endColumn] = [match.index + 1, match.index + 1 + match[0].length];
          if (column < startColumn || column > endColumn) continue;
          // A failed lookup counts as no result. The loop ends here either way, so a later pattern
          // isn't tried for the same place.
          const value = await hover(match[1] ?? "").catch(() => null);
          const range = { startLineNumber: lineNumber, endLineNumber: lineNumber, startColumn, endColumn };
          return value ? { range, contents: [{ value: withoutPictures(value) }] } : null;
        }
      }
      return null;
    },
  });

  languages.registerCompletionItemProvider("*", {
    triggerCharacters: ["@", "#"],
    async provideCompletionItems(model, position) {
      return { suggestions: isOn() ? await completions(monaco, model, position) : [] };
    },
  });

  languages.registerCodeActionProvider("*", {
    // Of a selection over several lines, only the first line is looked at.
    provideCodeActions(model, { startLineNumber: line }) {
      // An empty title stands both for the setting being off and for a line with nothing to do;
      // neither gets an action.
      const title = isOn() ? titleOfTodo(model.getLineContent(line)) : "";
      const command = {
        id: CREATE_ISSUE,
        title: "Create GitHub issue",
        arguments: [{ uri: model.uri.toString(), line, title }],
      };
      return {
        actions: title
          ? [{ title: `Create GitHub issue: "${clip(title, 40, 40)}"`, kind: "quickfix", command }]
          : [],
        dispose() {},
      };
    },
  });
  monaco.editor.registerCommand(CREATE_ISSUE, (_accessor, comment: TodoComment) => {
    void createIssueFromComment(monaco, comment);
  });
}

async function completions(
  { languages }: CodeEditor,
  model: editor.ITextModel,
  { lineNumber, column }: Position,
) {
  const before = model.getLineContent(lineNumber).slice(0, column - 1);
  // A lone "@" or "#" matches as well, so the list can open right after the trigger character.
  const typed = /(?:@[a-z\d-]*|#\d*)$/i.exec(before)?.[0];
  if (!typed) return [];
  const settings = loadEditorSettings();
  const ignored = typed.startsWith("@")
    ? settings.ignoreUserCompletionTrigger
    : settings.ignoreIssueCompletionTrigger;
  if (ignored.includes(model.getLanguageId())) return [];
  // Includes the sign, because the inserted text has it too. For "fix #1" with the cursor in
  // column 7, columns 5 to 7 are replaced, and the sign isn't doubled.
  const range = {
    startLineNumber: lineNumber,
    endLineNumber: lineNumber,
    startColumn: column - typed.length,
    endColumn: column,
  };
  if (typed.startsWith("@")) {
    return (await knownAssignees()).slice(0, MAX_OFFERED).map((login) => ({
      label: `@${login}`,
      insertText: `@${login}`,
      detail: "GitHub user",
      kind: languages.CompletionItemKind.User,
      range,
    }));
  }
  return (await openIssues()).slice(0, MAX_OFFERED).map(({ number, title, state }) => ({
    label: `#${number}: ${title}`,
    insertText: `#${number}`,
    filterText: `#${number} ${title}`,
    detail: state,
    kind: languages.CompletionItemKind.Issue,
    range,
  }));
}

/**
 * Travels as the command's argument. `line` counts from 1, and `uri` is the model's address as a
 * string, by which the model is found again later.
 */
interface TodoComment {
  uri: string;
  line: number;
  title: string;
}

/** The comment gets the number of its issue. */
async function createIssueFromComment(
  { editor, Uri }: CodeEditor,
  { uri, line, title }: TodoComment,
): Promise<void> {
  const file = uri.split("/").pop() || uri;
  // Only the title is cut to 120 characters; the body quotes it whole.
  const {
    ok,
    output,
    url = "",
  } = await createIssue(title.slice(0, 120), `From \`${file}\` line ${line}:\n\n> ${title}`);
  if (!ok) showToast({ kind: "error", text: `The issue could not be created. ${output.trim()}` });
  // Takes the digits at the end of the path, before any query or fragment: ".../issues/7#top"
  // gives "7". Without a number the comment stays as it is.
  const number = /\/(\d+)(?:[#?].*)?$/.exec(url)?.[1];
  // Looked up only now, since the text may have been closed while the issue was being created.
  const model = editor.getModel(Uri.parse(uri));
  if (!ok || !number || !model) return;
  // The line must be read after this wait. From there to the edit nothing is awaited, so the
  // column fits the text it is used on.
  await documentOfModel(model)?.untilFree();
  const column = endOfComment(model.getLineContent(line)) + 1;
  const range = { startLineNumber: line, endLineNumber: line, startColumn: column, endColumn: column };
  model.pushEditOperations([], [{ range, text: ` (#${number})` }], () => null);
}
