/** The language of what a command printed, when that is plain to see. */
const SHOWS_FILE = /(?:^|[\s;&|])(?:cat|bat|head|tail|less|more|type) /;

/**
 * Keys are lowercase and without the dot, so "README.MD" finds nothing here.
 */
const LANGUAGES: Record<string, string> = {
  json: "json",
  jsonc: "json",
  ts: "typescript",
  tsx: "tsx",
  js: "javascript",
  mjs: "javascript",
  cjs: "javascript",
  jsx: "jsx",
  sh: "bash",
  bash: "bash",
  zsh: "bash",
  py: "python",
  rs: "rust",
  go: "go",
  rb: "ruby",
  yml: "yaml",
  yaml: "yaml",
  toml: "toml",
  html: "html",
  css: "css",
  md: "markdown",
  sql: "sql",
};

/**
 * The first character is checked before parsing, which spares long plain output the work. It also
 * keeps a bare 42 or true from counting as JSON, though both would parse.
 */
function isJson(text: string): boolean {
  const trimmed = text.trim();
  if (trimmed.length < 2 || !/^[{[]/.test(trimmed)) return false;
  try {
    JSON.parse(trimmed);
    return true;
  } catch {
    return false;
  }
}

export function detectOutputLanguage(command: string, output: string): string | undefined {
  if (SHOWS_FILE.test(command)) {
    // The first known extension wins: in "cat notes.log main.ts", log is unknown, so the answer is
    // "typescript".
    for (const [, extension = ""] of command.matchAll(/\.(\w+)/g)) {
      const language = Object.hasOwn(LANGUAGES, extension) && LANGUAGES[extension];
      if (language) return language;
    }
  }
  // Also reached when a file was shown but no extension was known.
  return isJson(output) ? "json" : undefined;
}
