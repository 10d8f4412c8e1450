/** Answers of the `gh` program that are JSON. */
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { readGh } from "./run.ts";

/** null when gh failed, printed nothing or printed something else. */
export async function readGhJson<T>(args: string, root?: string): Promise<T | null> {
  return (parseJsonPages(await readGh(args, root)) as T[])[0] ?? null;
}

/** A list that GitHub serves in pages: older versions of gh print one array after the other. */
export async function readGhPages<T>(path: string, root?: string): Promise<T[]> {
  const pages = parseJsonPages(await readGh(`api --paginate ${path}`, root));
  return pages.every(Array.isArray) ? (pages.flat() as T[]) : [];
}

/** The JSON values that stand one after the other in a text; none when any of it isn't JSON. */
function parseJsonPages(text: string | null): unknown[] {
  const values: string[] = [];
  let depth = 0;
  let start = 0;
  for (const { 0: token, index } of (text ?? "").matchAll(/"(?:[^"\\]+|\\.)*"|[[\]{}]/g)) {
    if (token === "[" || token === "{") depth += 1;
    else if (token === "]" || token === "}") depth -= 1;
    else continue;
    if (depth > 0) continue;
    values.push((text ?? "").slice(start, index + 1));
    start = index + 1;
  }
  try {
    return values.map((value) => JSON.parse(value) as unknown);
  } catch {
    return [];
  }
}

export const firstWebAddress = (output: string): string | undefined => /https?:\/\/\S+/.exec(output)?.[0];

/** " --label 'a' --label 'b'" for the names that aren't blank. */
export function repeatedFlag(flag: string, values: readonly string[] = []): string {
  return values
    .map((value) => value.trim())
    .filter(Boolean)
    .map((value) => ` ${flag} ${quoteShellArg(value)}`)
    .join("");
}
