/**
 * Edits a selection or completes a line by fixed rules, reading its input from tagged parts of the
 * prompt. For an edit, the table of patterns is tried from the top and the first match rewrites
 * the selection; with no match the selection comes back below a comment. For a completion, just
 * the text to insert is returned, taken from the surrounding code where it can be.
 */
const tagged = (prompt: string, tag: string) =>
  new RegExp(`<${tag}[^>]*>\\n([\\s\\S]*?)\\n</${tag}>`).exec(prompt)?.[1] ?? "";

const COMMENTS: Record<string, (text: string) => string> = {
  python: (text) => `# ${text}`,
  ruby: (text) => `# ${text}`,
  shell: (text) => `# ${text}`,
  yaml: (text) => `# ${text}`,
  toml: (text) => `# ${text}`,
  sql: (text) => `-- ${text}`,
  html: (text) => `<!-- ${text} -->`,
  markdown: (text) => `<!-- ${text} -->`,
  css: (text) => `/* ${text} */`,
};

type Edit = [RegExp, (selection: string, match: string[], comment: (text: string) => string) => string];
/**
 * Takes off one pair of quotation marks, and just if both ends have one.
 */
const unquote = (text = "") => text.replace(/^["'`“](.*)["'`”]$/, "$1");

/**
 * Order matters: the comment rule must stand above the general "add" rule, which would otherwise
 * insert "a comment saying hi" as plain text.
 */
const edits: Edit[] = [
  [
    /^(?:replace|rename|change) (.+?) (?:with|by|to) (.+)$/i,
    (selection, [, from, to]) => selection.replaceAll(unquote(from), unquote(to)),
  ],
  [
    /^(?:add|write) (?:a )?comment:? (?:saying |that )?(.+)$/i,
    (selection, [, text], comment) => `${indentOf(selection)}${comment(unquote(text))}\n${selection}`,
  ],
  [
    /^sort/i,
    (selection) =>
      selection
        .split("\n")
        .sort((a, b) => a.localeCompare(b))
        .join("\n"),
  ],
  [
    /^(?:delete|remove) (?:the )?lines? (?:with|containing) (.+)$/i,
    (selection, [, text]) =>
      selection
        .split("\n")
        .filter((line) => !line.includes(unquote(text)))
        .join("\n"),
  ],
  [
    /^(?:delete|remove) (?:all |the )?comments?$/i,
    (selection) =>
      selection
        .replace(/^[ \t]*\/\*[\s\S]*?\*\/[ \t]*\n?/gm, "")
        .split("\n")
        .filter((line) => !/^\s*(?:\/\/|#(?![!{])|--\s)/.test(line))
        .join("\n"),
  ],
  [
    /^(?:add|append|insert|write) (.+?)(?: (before|above|after|below|at the end))?$/i,
    (selection, [, text, place = "after"]) => {
      const line = `${indentOf(selection)}${unquote(text)}`;
      return /^(?:before|above)$/i.test(place) ? `${line}\n${selection}` : `${selection}\n${line}`;
    },
  ],
  [/^(?:make (?:it )?)?upper ?case/i, (selection) => selection.toUpperCase()],
  [/^(?:make (?:it )?)?lower ?case/i, (selection) => selection.toLowerCase()],
];

/**
 * The table above can use this constant because its functions run after the module has loaded.
 */
const indentOf = (text: string) => /^[ \t]*/.exec(text)?.[0] ?? "";

/** What it can't do, it says as a comment in the proposal, where the user sees and refuses it. */
export function editSelection(prompt: string): string {
  const selection = tagged(prompt, "selection");
  const instruction = tagged(prompt, "instruction").trim();
  const language = /<file[^>]*language="([^"]*)"/.exec(prompt)?.[1] ?? "";
  const comment = COMMENTS[language] ?? ((text: string) => `// ${text}`);
  for (const [pattern, edit] of edits) {
    const match = pattern.exec(instruction);
    if (match) return edit(selection, match, comment);
  }
  const hint =
    "The practice model can replace A with B, add a line or a comment, sort, remove comments, or delete lines with a text.";
  return `${indentOf(selection)}${comment(hint)}\n${selection}`;
}

const COMMON_LINES = [
  "console.log();",
  "export function name() {}",
  "export const name = () => {};",
  "import {} from './';",
  "return;",
  "for (const item of items) {",
  "if (!value) return;",
  "while (true) {",
  "try {",
  "print()",
  "def name():",
];

/** Continues the present line as an earlier one that began alike, else the word, else as such lines often go. */
export function completeLine(prompt: string): string {
  // pop takes the unfinished line off, so the search below can't find that line itself.
  const before = tagged(prompt, "before").split("\n");
  const line = (before.pop() ?? "").trimStart();
  if (line.length < 3) return "";
  // The nearest earlier line wins: "const to" after "const total = 0;" yields "tal = 0;".
  const earlier = before.findLast((candidate) => candidate.trimStart().startsWith(line));
  if (earlier) return earlier.trimStart().slice(line.length);
  const word = /[A-Za-z_]\w{2,}$/.exec(line)?.[0];
  const words = `${before.join("\n")}\n${tagged(prompt, "after")}`.match(/[A-Za-z_]\w*/g) ?? [];
  // The words behind the cursor come last in the list, so findLast prefers them to those before
  // it. Excluding the word itself avoids an empty completion.
  const known = word && words.findLast((other) => other.startsWith(word) && other !== word);
  if (known) return known.slice(word.length);
  return COMMON_LINES.find((common) => common.startsWith(line))?.slice(line.length) ?? "";
}
