import { pathOnHost } from "../../lib/folderAddress.ts";
import { lastSegment } from "../../lib/paths.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";

/** To a shell these are keys, also between quotes: a file's name could run a command. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for
const KEYS = /[\x00-\x1f\x7f-\x9f]/;

/** Paths as one types them behind a command. */
export function argumentsFor(paths: readonly string[]): string {
  const unsafe = paths.find((path) => KEYS.test(path));
  if (unsafe !== undefined)
    throw new Error(
      `The name of “${lastSegment(unsafe)}” holds characters that can't be typed in a terminal.`,
    );
  return paths.map((path) => `${quoteShellArg(pathOnHost(path))} `).join("");
}
