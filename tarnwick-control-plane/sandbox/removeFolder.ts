import { execFile } from "node:child_process";
import { lstat, rm } from "node:fs/promises";
import { promisify } from "node:util";

const run = promisify(execFile);

/** Removes what programs have left, also where they protect it from changes, as Go does with its libraries. */
export async function removeFolder(folder: string): Promise<void> {
  const remove = () => rm(folder, { recursive: true, force: true, maxRetries: 5 });
  await remove().catch(async (error: NodeJS.ErrnoException) => {
    // A link in its place would have something else opened.
    if (error.code !== "EACCES" || !(await lstat(folder)).isDirectory()) throw error;
    await run("chmod", ["-R", "u+rwX", "--", folder]);
    await remove();
  });
}
