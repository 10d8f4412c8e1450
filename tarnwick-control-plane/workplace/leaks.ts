/** Credentials in what is about to be pushed: programs that got them write them into files. */
import { git } from "../hosted-git/git.ts";
import { type RunSecret, writtenForms } from "./secrets.ts";
import { copyOf, RESULT } from "./source.ts";

const recordsIn = (text: string) => text.split("\0").filter(Boolean);

/** Files of the new commits that hold a credential where the commit before didn't. */
export async function findCredentials(
  runFolder: string,
  secrets: readonly RunSecret[],
  signal: AbortSignal,
): Promise<string[]> {
  const forms = writtenForms(secrets);
  if (forms.length === 0) return [];
  const copy = copyOf(runFolder);
  const ask = async (args: readonly string[], input?: string) =>
    (await git(copy, args, { answers: [0, 1], signal, ...(input !== undefined && { input }) })).text;
  const holding = async (commit: string, files: readonly string[]) => {
    // By the input, since everybody on this computer sees a program's arguments.
    const search = ["grep", "-z", "--name-only", "--text", "-F", "-f", "-", commit, "--", ...files];
    const found = files.length === 0 ? [] : recordsIn(await ask(search, `${forms.join("\n")}\n`));
    return found.map((name) => name.slice(commit.length + 1));
  };
  const commits = await ask(["rev-list", "--parents", RESULT, "--not", "--branches"]);
  const leaks = new Set<string>();
  for (const line of commits.split("\n").filter(Boolean)) {
    const [commit = "", before] = line.split(" ");
    const list = ["diff-tree", "-r", "-z", "--root", "--no-commit-id", "--name-only", "--diff-filter=d"];
    const changed = recordsIn(await ask([...list, ...(before ? [before] : []), commit]));
    const shown = await holding(commit, changed);
    const known = before ? await holding(before, shown) : [];
    for (const file of shown) if (!known.includes(file)) leaks.add(file);
  }
  return [...leaks];
}
