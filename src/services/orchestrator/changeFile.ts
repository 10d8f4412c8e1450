import { readFileIfExists, writeFile } from "./workspace.ts";

let lastChange: Promise<unknown> = Promise.resolve();

/**
 * Rewrites a file from what it holds, one change at a time, so that none undoes another. `change` gets null where there
 * is no file yet; what it answers is written unless that is null or the text as it was. Answers whether it was.
 */
export function changeFile(
  path: string,
  root: string | undefined,
  change: (text: string | null) => string | null | Promise<string | null>,
): Promise<boolean> {
  const work = async () => {
    const text = await readFileIfExists(path, root);
    const next = await change(text);
    if (next === null || next === text) return false;
    await writeFile(path, next, root);
    return true;
  };
  const result = lastChange.then(work);
  lastChange = result.catch(() => {});
  return result;
}
