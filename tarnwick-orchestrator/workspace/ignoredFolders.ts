/** Which changes happen where git doesn't look: a build writes thousands of files that no view of the project shows. */
import path from "node:path";
import { quietGit } from "./quietGit.ts";

/** People often keep these from git, but the application reads its settings there. */
const SETTINGS = new Set([".tarnwick", ".cursor"]);
/** After these another folder may be ignored, or one no longer. */
const DECIDES = /(^|\/)(\.gitignore$|\.git(\/|$))/;

/** "a/b/c.ts": "a", "a/b" */
function foldersAbove(file: string): string[] {
  const folders: string[] = [];
  for (let end = file.indexOf("/"); end >= 0; end = file.indexOf("/", end + 1))
    folders.push(file.slice(0, end));
  return folders;
}

/** Names that are taken literally are an error to it, which would pass for "nothing is ignored". */
const CHECK_IGNORE = ["--no-literal-pathspecs", "check-ignore", "--no-index", "--stdin"];

/** What git lists. Without a repository, or without git, that is nothing. */
const askGit = (root: string, command: string[], input = ""): Promise<string[]> =>
  quietGit(root, [...command, "-z"], { input }).then(
    (output) => output.toString().split("\0").filter(Boolean),
    () => [],
  );

/**
 * Those of the folders that git ignores and that hold nothing it knows. check-ignore could tell both, but would
 * go through all files that git knows for each folder.
 */
async function ignoredAmong(root: string, folders: readonly string[]): Promise<Set<string>> {
  const input = folders.map((folder) => `${folder}\0`).join("");
  const ignored = new Set(await askGit(root, CHECK_IGNORE, input));
  if (ignored.size === 0) return ignored;
  const known = await askGit(root, ["ls-files", "--cached", "--ignored", "--exclude-standard"]);
  for (const folder of known.flatMap(foldersAbove)) ignored.delete(folder);
  return ignored;
}

export class IgnoredFolders {
  readonly #root: string;
  /** By folder, whether it is. */
  readonly #known = new Map<string, boolean>();

  constructor(root: string) {
    this.#root = root;
  }

  /** To be told of each change before the next question. */
  noteChange(file: string): void {
    if (DECIDES.test(file)) this.#known.clear();
  }

  /** The outermost known one that holds the file. */
  around(file: string): string | undefined {
    return foldersAbove(file).find((folder) => this.#known.get(folder));
  }

  async learnAbout(files: Iterable<string>): Promise<void> {
    const folders = new Set<string>();
    for (const file of files) {
      if (DECIDES.test(file) || file.startsWith("..") || SETTINGS.has(file.split("/", 1)[0] ?? "")) continue;
      for (const folder of foldersAbove(file)) if (!this.#known.has(folder)) folders.add(folder);
    }
    if (folders.size === 0) return;
    const ignored = await ignoredAmong(this.#root, [...folders]);
    for (const folder of folders) this.#known.set(folder, ignored.has(folder));
  }
}

export const relativePath = (root: string, file: string): string =>
  path.relative(root, file).replaceAll(path.sep, "/");
