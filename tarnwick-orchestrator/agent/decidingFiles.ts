/** Files through which commands run later without anyone asking, or which hold the user's own permissions. */
import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";

/** Every repository has a file HEAD, also one that hides among plain files. */
const BY_NAME = /\/\.git(\/|$)|\/HEAD$|\/\.(tarnwick|cursor)\/((permissions|hooks|mcp)\.json$|hooks\/)/i;

const HOOK_FILES = [".tarnwick/hooks.json", ".cursor/hooks.json"];

/** Names of the files that a folder's hooks and the user's own mention, in whatever place. */
function namesInHooks(root: string): Set<string> {
  const names = new Set<string>();
  for (const file of [root, homedir()].flatMap((folder) =>
    HOOK_FILES.map((name) => path.join(folder, name)),
  )) {
    try {
      JSON.parse(readFileSync(file, "utf8"), (key, value) => {
        if (key !== "command") return;
        for (const word of String(value).split(/[\s'"`;&|()<>=]+/))
          names.add(path.basename(word).toLowerCase());
      });
    } catch {
      // None, or none that run.
    }
  }
  return names;
}

/** `file`: its real place. */
export function decidesWhatRuns(file: string, root: string): boolean {
  const isGitConfig = path.basename(file) === "config" && existsSync(path.join(path.dirname(file), "HEAD"));
  return (
    isGitConfig ||
    BY_NAME.test(file.split(path.sep).join("/")) ||
    namesInHooks(root).has(path.basename(file).toLowerCase())
  );
}
