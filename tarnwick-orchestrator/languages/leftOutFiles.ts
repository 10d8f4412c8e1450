/**
 * The checker for Python hears nothing of files that a project's settings leave out, though others may import them. Which
 * ones these are is its own affair; here it only counts whether there can be any.
 */
import { existsSync, readFileSync } from "node:fs";
import path from "node:path";

const SETTINGS = ["pyrightconfig.json", "pyproject.toml"];
const LEAVES_OUT =
  /"(?:include|exclude|extends)"|^\[tool\.(?:based)?pyright\].*^\s*(?:include|exclude|extends)\b/ms;

function holds(file: string, pattern: RegExp): boolean {
  try {
    return pattern.test(readFileSync(file, "utf8"));
  } catch {
    return false;
  }
}

/** Whether settings for the checker lie in the folder itself. */
export const hasCheckerSettings = (folder: string): boolean =>
  existsSync(path.join(folder, "pyrightconfig.json")) ||
  holds(path.join(folder, "pyproject.toml"), /^\[tool\.(?:based)?pyright\b/m);

/** The settings that do so; they may also lie above the folder. */
export function settingsLeavingOut(root: string): string[] {
  const above = path.dirname(root);
  const here = SETTINGS.map((name) => path.join(root, name)).filter((file) => holds(file, LEAVES_OUT));
  return above === root ? here : [...here, ...settingsLeavingOut(above)];
}
