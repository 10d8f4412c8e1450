/** JSON as editors write it: with comments and trailing commas. */

/** The text with comments and trailing commas removed; strings stay as they are. */
export function stripJsonc(text: string): string {
  let out = "";
  /** Where in `out` a comma stands that only white space has followed so far. */
  let openComma = -1;
  let at = 0;
  while (at < text.length) {
    const char = text[at] as string;
    if (char === '"') {
      const end = endOfString(text, at);
      out += text.slice(at, end);
      openComma = -1;
      at = end;
    } else if (text.startsWith("//", at)) {
      const end = text.indexOf("\n", at);
      at = end < 0 ? text.length : end;
    } else if (text.startsWith("/*", at)) {
      const end = text.indexOf("*/", at + 2);
      at = end < 0 ? text.length : end + 2;
    } else {
      if ((char === "}" || char === "]") && openComma >= 0) {
        out = out.slice(0, openComma) + out.slice(openComma + 1);
      }
      if (char === ",") openComma = out.length;
      else if (!/\s/.test(char)) openComma = -1;
      out += char;
      at++;
    }
  }
  return out;
}

function endOfString(text: string, start: number): number {
  for (let at = start + 1; at < text.length; at++) {
    if (text[at] === "\\") at++;
    else if (text[at] === '"') return at + 1;
  }
  return text.length;
}

const COMMENTED_FILES = [
  /\.(?:jsonc|json5)$/,
  /(?:^|\/)[jt]sconfig[^/]*\.json$/,
  /(?:^|\/)\.(?:vscode|devcontainer)\/[^/]+\.json$/,
  /(?:^|\/)\.(?:babelrc|eslintrc|oxlintrc|swcrc|devcontainer)(?:\.json)?$/,
  /(?:^|\/)(?:angular|api-extractor|babel\.config|nx|tslint|turbo|typedoc|wrangler)\.json$/,
];

/** Whether the programs that read a file allow comments and trailing commas in it. */
export const takesComments = (path: string): boolean => COMMENTED_FILES.some((names) => names.test(path));

export function parseJsonc(text: string): unknown {
  return JSON.parse(stripJsonc(text));
}
