/*
 * Gives a file a short label and a colour to show its language by. The table is built once, with
 * lowercase extensions as keys, and each call looks up the last part of the file's name in it. An
 * unknown extension gets a label made from its own letters and a neutral colour, so there is a
 * badge for any path.
 */
import { baseName } from "../../../lib/paths.ts";

export interface LanguageBadge {
  label: string;
  color: string;
}

const badges = (label: string, color: string, ...extensions: string[]) =>
  extensions.map((extension): [string, LanguageBadge] => [extension, { label, color }]);

const LANGUAGE_BADGES = new Map([
  ...badges("TS", "#3178c6", "ts", "mts", "cts"),
  ...badges("TSX", "#3178c6", "tsx"),
  ...badges("JS", "#f1e05a", "js", "mjs", "cjs"),
  ...badges("JSX", "#f1e05a", "jsx"),
  ...badges("PY", "#3572a5", "py"),
  ...badges("GO", "#00add8", "go"),
  ...badges("RS", "#dea584", "rs"),
  ...badges("RB", "#cc342d", "rb"),
  ...badges("JAVA", "#b07219", "java"),
  ...badges("CSS", "#563d7c", "css"),
  ...badges("SCSS", "#c6538c", "scss"),
  ...badges("JSON", "#959da5", "json"),
  ...badges("YAML", "#cb171e", "yml", "yaml"),
  ...badges("MD", "#6a737d", "md"),
  ...badges("MDX", "#6a737d", "mdx"),
  ...badges("SQL", "#e38c00", "sql"),
  ...badges("SH", "#89e051", "sh"),
]);
const OTHER_COLOR = "#8b949e";

/** A few letters for a file's language, from its extension; a name without a dot stands for itself. */
export function languageBadge(path: string): LanguageBadge {
  // `.eslintrc` splits into "" and "eslintrc", which is not in the table, and so becomes "ESLI".
  const extension = baseName(path).split(".").at(-1) ?? "";
  return (
    LANGUAGE_BADGES.get(extension.toLowerCase()) ?? {
      label: extension.toUpperCase().slice(0, 4) || "?",
      color: OTHER_COLOR,
    }
  );
}
