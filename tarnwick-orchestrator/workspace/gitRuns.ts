/**
 * Runs git for looks at folders. To start a process holds up the whole service, the longer the more memory it has. So what is
 * asked for at one moment is left to a shell, which is small.
 */
import { execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import { promisify } from "node:util";
import { quoteShellArg } from "../../src/lib/quoteShellArg.ts";
import { commandEnvironment } from "./shell.ts";

const run = promisify(execFile);
const OUTPUT = { maxBuffer: 512 * 1024 * 1024, encoding: "buffer" } as const;
/** More of them would only wait for the processors. */
const SIDE_BY_SIDE = 4;

export interface GitRun {
  folder: string;
  args: readonly string[];
  /** Beside what all commands get. */
  env: Record<string, string>;
}

interface Waiting extends GitRun {
  answer: PromiseWithResolvers<Buffer>;
}
let waiting: Waiting[] = [];

export async function runAlone(
  { folder, args, env }: GitRun,
  { input = "", timeout = 0 }: { input?: string | Buffer; timeout?: number } = {},
): Promise<Buffer> {
  const options = { ...OUTPUT, cwd: folder, env: { ...commandEnvironment(), ...env }, timeout };
  const running = run("git", args, options);
  // Git may end without having read all.
  running.child.stdin?.on("error", () => {}).end(input);
  return (await running).stdout;
}

export function runTogether(each: GitRun): Promise<Buffer> {
  const answer = Promise.withResolvers<Buffer>();
  if (waiting.length === 0) setImmediate(startWaiting);
  waiting.push({ ...each, answer });
  return answer.promise;
}

function startWaiting(): void {
  const runs = waiting;
  waiting = [];
  const [first] = runs;
  if (first && runs.length === 1) first.answer.resolve(runAlone(first));
  else
    runInShell(runs).catch((error) => {
      for (const { answer } of runs) answer.reject(error);
    });
}

function scriptOf({ folder, args, env }: GitRun): string {
  const settings = Object.entries(env).map(([name, value]) => `${name}=${quoteShellArg(value)}`);
  // Not a function of this name that the user's own shell has handed on.
  return [...settings, "command git", ...["-C", folder, ...args].map(quoteShellArg), "</dev/null"].join(" ");
}

async function runInShell(runs: readonly Waiting[]): Promise<void> {
  const mark = randomUUID();
  const scripts = runs.map((each, index) => `${scriptOf(each)}; printf '${mark} %d %d\\n' ${index} $?`);
  // Each lane writes its own answers, then those of the lanes before it: none gets into another.
  const lanes = scripts.slice(0, SIDE_BY_SIDE).map((_, lane) => {
    const own = scripts.filter((_, index) => index % SIDE_BY_SIDE === lane);
    return `{ ${own.join("; ")}; cat; }`;
  });
  const running = run("sh", [], { ...OUTPUT, env: commandEnvironment() });
  running.child.stdin?.on("error", () => {}).end(["true", ...lanes].join(" | "));
  const { stdout, stderr } = await running;
  let start = 0;
  for (let end = stdout.indexOf(mark); end >= 0; end = stdout.indexOf(mark, start)) {
    const next = stdout.indexOf("\n", end) + 1;
    const [, index = 0, code] = stdout.toString("latin1", end, next).split(" ").map(Number);
    if (code === 0) runs[index]?.answer.resolve(stdout.subarray(start, end));
    start = next;
  }
  for (const { args, answer } of runs) answer.reject(new Error(`git ${args.join(" ")} failed: ${stderr}`));
}
