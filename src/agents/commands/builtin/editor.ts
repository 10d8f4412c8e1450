/*
 * Turns what is open in the code editor into a goal for an agent. The four commands made by
 * editorCommand differ only in wording and mode: each takes a snapshot, prefers the selection to
 * the whole file and returns a submit result for the caller to launch. /search stands apart, as it
 * runs the workspace search itself and shows what comes back.
 */
import { info, notice, type SlashCommand } from "../types.ts";

const group = "Editor";

/** A fence longer than any in the code, so that the code can't end it. */
function fenced(code: string, language: string): string {
  // Runs of one or two ticks can't close a fence of three, so they aren't counted. Code without
  // longer runs gives 2 and a fence of 3; code that holds a run of four gives a fence of 5.
  const longest = Math.max(2, ...[...code.matchAll(/`{3,}/g)].map(([ticks]) => ticks.length));
  const fence = "`".repeat(longest + 1);
  return `${fence}${language}\n${code}\n${fence}`;
}

/**
 * The fields that editorCommand takes. It keeps request and mode for the result and passes the
 * rest on as the slash command's own.
 */
interface EditorCommand {
  name: string;
  aliases?: string[];
  mode: string;
  /** Opening words of the goal. */
  request: string;
  summary: string;
}

/** Launches an agent on what is selected in the code editor, or on the whole file. */
const editorCommand = ({ request, mode, ...command }: EditorCommand): SlashCommand => ({
  ...command,
  group,
  argHint: "[instructions]",
  run({ args, editorSnapshot }) {
    // Taken at each run, so it shows the editor as it is then. A host without snapshots gives
    // undefined, the same as no open file.
    const editor = editorSnapshot?.();
    if (!editor) return notice("Open a file in the editor first.");
    // A selection of nothing but white space counts as none, and the whole file goes out.
    const selection = editor.selection.trim();
    const subject = selection ? "the selected code" : `the file ${editor.path}`;
    const instructions = args.trim();
    // /fix with a selection in a.ts opens with "Find and fix bugs in the selected code in a.ts."
    // The typed instructions follow only if there are some, and the code comes last.
    const goal = [
      `${request} ${subject} in ${editor.path}.`,
      ...(instructions ? [`Additional instructions: ${instructions}`] : []),
      fenced(selection || editor.full, editor.language),
    ].join("\n\n");
    return { kind: "submit", goal, mode };
  },
});

export const EDITOR_COMMANDS: SlashCommand[] = [
  editorCommand({
    name: "fix",
    aliases: ["fixup"],
    mode: "debug",
    request: "Find and fix bugs in",
    summary: "Fix bugs in the current file / selection",
  }),
  editorCommand({
    name: "explain",
    mode: "ask",
    request: "Explain",
    summary: "Explain the current file / selection",
  }),
  editorCommand({
    name: "tests",
    aliases: ["test-selection"],
    mode: "test",
    request: "Write thorough tests for",
    summary: "Generate tests for the current file / selection",
  }),
  editorCommand({
    name: "doc",
    aliases: ["document"],
    mode: "build",
    request: "Write clear documentation and comments for",
    summary: "Document the current file / selection",
  }),
  {
    name: "search",
    aliases: ["find", "grep"],
    group,
    argHint: "<query>",
    summary: "Search the workspace for text",
    async run({ args, searchWorkspace }) {
      const query = args.trim();
      if (!query) return notice("Usage: /search <text>");
      return info(`Search: ${query}`, await searchWorkspace(query));
    },
  },
];
