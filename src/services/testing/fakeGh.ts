/** A scripted `gh` program on the path: says what it is told to, and notes how it was called. */
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";

export interface FakeGh {
  /** Answers calls whose arguments begin with the text; later answers win. */
  answer(args: string, output: unknown, exitCode?: number): void;
  /** Each call's arguments; behind them the repository that it was told, and its standard input when it read any. */
  calls(): string[][];
  restore(): void;
}

export function installFakeGh(folder: string): FakeGh {
  const bin = path.join(folder, "fake-gh");
  const [log, answers] = ["calls", "answers"].map((name) => path.join(bin, name)) as [string, string];
  /** Branches of the shell's "case". */
  let [pages, others] = ["", ""];
  const answer: FakeGh["answer"] = (args, output, exitCode = 0) => {
    const text = typeof output === "string" ? output : JSON.stringify(output);
    const branch = `${quoteShellArg(args)}*) printf %s ${quoteShellArg(text)}; exit ${exitCode} ;;\n`;
    if (args === "browse") pages = branch + pages;
    else others = branch + others;
    // A call may read them just now.
    writeFileSync(`${answers}.new`, `case $called in\n${pages}${others}esac\n`);
    renameSync(`${answers}.new`, answers);
  };
  mkdirSync(bin, { recursive: true });
  answer("browse", "https://github.com/o/r");
  writeFileSync(path.join(bin, "gh"), PROGRAM, { mode: 0o755 });
  const before = process.env.PATH;
  process.env.PATH = `${bin}${path.delimiter}${before}`;
  return {
    answer,
    calls() {
      const words = existsSync(log) ? readFileSync(log, "utf8").split("\0") : [];
      rmSync(log, { force: true });
      const calls: string[][] = [];
      while (words.length > 1) calls.push(words.splice(0, Number(words.shift())));
      return calls;
    },
    restore() {
      process.env.PATH = before;
    },
  };
}

const PROGRAM = `#!/bin/sh
called="$*" input=
for word; do
  if [ "$word" = --input ]; then input=$(cat; echo .); fi
done
# "browse" tells the repository's address, for which it asks nobody.
if [ "$1" != browse ]; then
  set -- "$@" \${GH_REPO:+"$GH_REPO"} \${input:+"\${input%.}"}
  printf '%s\\0' $# "$@" >>"\${0%/*}/calls"
fi
. "\${0%/*}/answers"
exit 1
`;
