import { readFile } from "node:fs/promises";
import path from "node:path";
import { writeFileAtomic } from "../../system/atomicFile.ts";

const PERMISSIONS_FILE = ".tarnwick/permissions.json";
/** Agents may work in a copy of the project, which goes when they are done. */
const AGENT_COPY = /[/\\]\.tarnwick[/\\]worktrees[/\\][^/\\]+$/;

interface PermissionsFile {
  terminal?: { allow?: unknown };
}

/** Keeps commands that the user always allows with the project. A file that doesn't parse is left as it is. */
export async function allowInProject(root: string, rules: readonly string[]): Promise<void> {
  const file = path.join(root.replace(AGENT_COPY, ""), PERMISSIONS_FILE);
  const text = await readFile(file, "utf8").catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return "{}";
    throw error;
  });
  const stored = JSON.parse(text) as PermissionsFile;
  const before = Array.isArray(stored.terminal?.allow) ? stored.terminal.allow : [];
  const allow = [...new Set([...before, ...rules])];
  const next = { ...stored, terminal: { ...stored.terminal, allow } };
  await writeFileAtomic(file, `${JSON.stringify(next, null, 2)}\n`);
}
