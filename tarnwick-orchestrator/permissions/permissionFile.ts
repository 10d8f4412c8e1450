import { readFile } from "node:fs/promises";
import path from "node:path";
import { projectOf } from "../../src/lib/agentWorktrees.ts";
import { PERMISSIONS_FILE, withAllowRules } from "../../src/lib/permissionsFile.ts";
import { writeFileAtomic } from "../../system/atomicFile.ts";

/** Keeps commands that the user always allows with the project. */
export async function allowInProject(root: string, rules: readonly string[]): Promise<void> {
  const file = path.join(projectOf(root), PERMISSIONS_FILE);
  const text = await readFile(file, "utf8").catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return null;
    throw error;
  });
  await writeFileAtomic(file, withAllowRules(text, rules));
}
