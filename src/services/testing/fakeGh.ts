/** A scripted `gh` program on the path: says what it is told to, and notes how it was called. */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";

export interface FakeGh {
  /** Answers calls whose arguments begin with the text; later answers win. */
  answer(args: string, output: unknown, exitCode?: number): void;
  /** Each call's arguments; behind them the repository that it was told, and its standard input when it read any. */
  calls(): string[][];
  restore(): void;
}

export function installFakeGh(folder: string): FakeGh {
  const bin = path.join(folder, "fake-gh");
  const log = path.join(bin, "calls.jsonl");
  const answers = [{ args: "browse", output: "https://github.com/o/r", exitCode: 0 }];
  const save = () => writeFileSync(path.join(bin, "answers.json"), JSON.stringify(answers));
  mkdirSync(bin, { recursive: true });
  save();
  writeFileSync(path.join(bin, "gh"), `#!${process.execPath}\n${PROGRAM}`, { mode: 0o755 });
  const before = process.env.PATH;
  process.env.PATH = `${bin}${path.delimiter}${before}`;
  return {
    answer(args, output, exitCode = 0) {
      answers.unshift({
        args,
        output: typeof output === "string" ? output : JSON.stringify(output),
        exitCode,
      });
      save();
    },
    calls() {
      const lines = existsSync(log) ? readFileSync(log, "utf8").trim().split("\n") : [];
      rmSync(log, { force: true });
      return lines.map((line) => JSON.parse(line) as string[]);
    },
    restore() {
      process.env.PATH = before;
    },
  };
}

const PROGRAM = `
const fs = require("node:fs");
const args = process.argv.slice(2);
const repository = process.env.GH_REPO ? [process.env.GH_REPO] : [];
const input = args.includes("--input") ? [fs.readFileSync(0, "utf8")] : [];
// Tells the repository's address, for which it asks nobody.
const isAddress = args[0] === "browse";
if (!isAddress) fs.appendFileSync(__dirname + "/calls.jsonl", JSON.stringify([...args, ...repository, ...input]) + "\\n");
const answers = JSON.parse(fs.readFileSync(__dirname + "/answers.json", "utf8"));
const found = answers.find((answer) => isAddress ? answer.args === "browse" : args.join(" ").startsWith(answer.args));
process.stdout.write(found ? found.output : "");
process.exitCode = found ? found.exitCode : 1;
`;
