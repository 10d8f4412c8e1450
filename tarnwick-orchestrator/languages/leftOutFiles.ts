/**
 * The checker for Python hears nothing of files that a project's settings leave out, though others may import them. Which
 * ones these are is its own affair; here it only counts whether there can be any.
 */
import { readFileSync } from "node:fs";
import path from "node:path";

const SETTINGS = ["pyrightconfig.json", "pyproject.toml"];
const LEAVES_OUT =
  /"(?:include|exclude|extends)"|^\[tool\.(?:based)?pyright\].*^\s*(?:include|exclude|extends)\b/ms;

function leavesOut(file: string): boolean {
  try {
    return LEAVES_OUT.test(readFileSync(file, "utf8"));
  } catch {
    return false;
  }
}

/** The settings that do so; they may also lie above the folder. */
export function settingsLeavingOut(root: string): string[] {
  const above = path.dirname(root);
  const here = SETTINGS.map((name) => path.join(root, name)).filter(leavesOut);
  return above === root ? here : [...here, ...settingsLeavingOut(above)];
}
