/** Credentials in what is about to be pushed: programs that got them write them into files. */
import { git } from "../hosted-git/git.ts";
import { type RunSecret, writtenForms } from "./secrets.ts";
import { copyOf, RESULT } from "./source.ts";

const recordsIn = (text: string) => text.split("\0").filter(Boolean);

/** With which every key of its kind begins. */
const SAME_IN_ALL_KEYS = /^b3BlbnNzaC1rZXktdjE/;

/** The lines of a whole file, such as a key or a configuration, that aren't the same in every file of its kind. */
function tellingLines({ value }: RunSecret): string[] {
  const lines = value.trim().split("\n");
  if (lines.length === 1) return lines;
  return lines.filter((line) => {
    const isRandom = line.match(/[a-z\d]{7,}/gi)?.some((part) => /\d/.test(part));
    return (isRandom || /pass|secret/i.test(line)) && !SAME_IN_ALL_KEYS.test(line.trim());
  });
}

/** Where the new commits show a credential that the repository doesn't show anyway. */
export async function findCredentials(
  runFolder: string,
  secrets: readonly RunSecret[],
  signal: AbortSignal,
): Promise<string[]> {
  const forms = writtenForms(secrets.flatMap(tellingLines).map((value) => ({ value })));
  if (forms.length === 0) return [];
  const copy = copyOf(runFolder);
  const ask = async (args: readonly string[], input?: string) =>
    (await git(copy, args, { answers: [0, 1], signal, ...(input !== undefined && { input }) })).text;
  // By the input, since everybody on this computer sees a program's arguments.
  const search = (wanted: readonly string[], options: readonly string[]) =>
    ask(["grep", "--text", "-F", "-f", "-", ...options], `${wanted.join("\n")}\n`);

  const commits = await ask(["rev-list", "--parents", "--boundary", RESULT, "--not", "--branches"]);
  const lines = commits.split("\n").filter(Boolean);
  const find = async (wanted: readonly string[]) => {
    const leaks = new Set<string>();
    for (const line of wanted.length > 0 ? lines : []) {
      if (line.startsWith("-")) continue;
      const [commit = "", before] = line.split(" ");
      const message = await ask(["log", "-1", "--format=%B", commit]);
      if (wanted.some((form) => message.includes(form))) leaks.add("a commit's message");
      const list = ["diff-tree", "-r", "-z", "--root", "--no-commit-id", "--name-only", "--diff-filter=d"];
      const changed = recordsIn(await ask([...list, ...(before ? [before] : []), commit]));
      if (changed.length === 0) continue;
      const found = await search(wanted, ["-z", "--name-only", commit, "--", ...changed]);
      for (const name of recordsIn(found)) leaks.add(name.slice(commit.length + 1));
    }
    return [...leaks];
  };
  const found = await find(forms);
  const known = lines.flatMap((line) => (line.startsWith("-") ? [line.slice(1).split(" ")[0] ?? ""] : []));
  if (found.length === 0 || known.length === 0) return found;
  // A password such as "postgres" is no secret where it stands in the project's own examples.
  const shown = new Set((await search(forms, ["-h", "--only-matching", ...known])).split("\n"));
  return find(forms.filter((form) => !shown.has(form)));
}
