/*
 * Groups the files by root and has one shell script per root print the paths that don't exist
 * there. Files without a root, or under a virtual one, are never reported.
 */
import type { FilePlace } from "../../app/documents/textDocument.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { exec, onceStarted } from "../../services/orchestrator/index.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";

/** Finds the files that are surely gone: one that can't be looked up counts as there. */
export async function findMissingFiles(files: readonly FilePlace[]): Promise<FilePlace[]> {
  const byRoot = Map.groupBy(
    files.filter(({ root }) => root && !isVirtualRoot(root)),
    ({ root }) => root,
  );
  const missing = await Promise.all(
    [...byRoot].map(async ([root, inRoot]) => {
      const paths = inRoot.map(({ path }) => quoteShellArg(path)).join(" ");
      // A NUL ends each name, since a file name may hold a line break.
      const script = `for file in ${paths}; do [ -e "$file" ] || printf '%s\\0' "$file"; done`;
      // A failed command counts as empty output.
      const { stdout } = await onceStarted(() => exec(script, "", root)).catch(() => ({ stdout: "" }));
      const names = new Set(stdout.split("\0"));
      return inRoot.filter(({ path }) => names.has(path));
    }),
  );
  return missing.flat();
}
