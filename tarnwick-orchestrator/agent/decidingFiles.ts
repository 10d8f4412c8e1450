/**
 * Files through which programs start later without anyone asking, or which hold the user's own permissions: those that are
 * known by their names. What such a program loads in turn is the project's own code, in which agents work.
 */
import { homedir } from "node:os";
import path from "node:path";
import { isInside, realPlace } from "../workspace/roots.ts";

const BY_NAME = [
  // Every repository has a file HEAD, also one that hides among plain files.
  /\/\.git(\/|$)|\/HEAD$/i,
  // Git's hooks have no ending, as other files in folders of that name do.
  /\/(\.husky|\.?git-?hooks|\.lefthook(-local)?)\/|\/hooks\/[^/.]+$/i,
  /\/(\.pre-commit-config|\.overcommit|\.?lefthook(-local)?|\.?simple-git-hooks|lint-staged\.config|\.lintstagedrc)(\.\w+)?$/i,
  /\/\.cursor\/((permissions|hooks|mcp)\.json$|hooks\/)/i,
  // Texts and agents' copies of a project. Whatever else Tarnwick keeps in a project may have commands run: its tasks do.
  /\/\.tarnwick\/(?!(worktrees|rules|skills|agents|commands|plans|exports|automations|workflows)\/|[^/]+\.(md|log)$)/i,
  // Other programs for the same project start what stands there as soon as they open it, or on their own occasions.
  /\/\.vscode\/(tasks|mcp)\.json$|\/\.mcp\.json$|\/\.claude\/(settings(\.local)?\.json$|hooks\/)/i,
  // These files say where programs are loaded from, or which ones run in place of the usual.
  /\/(\.npmrc|\.yarnrc(\.yml)?|\.pnpmfile\.[cm]js|bunfig\.toml|\.cargo\/config(\.toml)?)$|\/\.yarn\/(releases|plugins)\//,
  // Language servers start from there, or build the project as soon as these are saved.
  /\/(\.?venv|node_modules\/(\.bin|typescript|(based)?pyright))\//,
  /\/(build\.rs|Cargo\.toml|rust-toolchain(\.toml)?)$/,
];

/** Shells, git, ssh and the desktop read their settings there; an agent may work in the home folder itself. */
function isUserSetting(file: string, root: string): boolean {
  const home = realPlace(homedir());
  const [top = ""] = path.relative(home, file).split(path.sep);
  if (!isInside(home, file) || !/^(\.(?!tarnwick$)|Library$)/.test(top)) return false;
  return !isInside(path.join(home, top), realPlace(root));
}

/** `file`: its real place. */
export function decidesWhatRuns(file: string, root: string): boolean {
  const name = file.split(path.sep).join("/");
  return BY_NAME.some((pattern) => pattern.test(name)) || isUserSetting(file, root);
}
