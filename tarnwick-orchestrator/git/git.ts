/**
 * git for programs that do one thing and end. File names are bytes, one character each: they go in and out by the
 * standard streams, as arguments could only be UTF-8.
 */
import { type SpawnSyncReturns, spawnSync } from "node:child_process";
import { copyFileSync, existsSync, statSync, utimesSync } from "node:fs";
import path from "node:path";
import { nameBytes } from "../../src/lib/gitNames.ts";

interface GitOptions {
  /** Another index than the user's. */
  index?: string;
  input?: string;
  cwd?: string;
  env?: NodeJS.ProcessEnv;
}

const OWN = ["--literal-pathspecs", "-c", "core.safecrlf=false", "-c", "core.quotePath=false"];

export const bytesOf = (name: string): string => Buffer.from(nameBytes(name)).toString("latin1");

function run(args: readonly string[], { index, input = "", cwd, env }: GitOptions): SpawnSyncReturns<Buffer> {
  const ended = spawnSync("git", [...OWN, ...args], {
    input: Buffer.from(input, "latin1"),
    maxBuffer: Number.POSITIVE_INFINITY,
    env: { ...process.env, LANGUAGE: "en", ...env, ...(index && { GIT_INDEX_FILE: index }) },
    ...(cwd && { cwd }),
  });
  if (ended.error) throw ended.error;
  return ended;
}

export const tryGit = (args: readonly string[], options: GitOptions = {}): boolean =>
  run(args, options).status === 0;

/** What git has printed. Throws with what it says where it fails. */
export function git(args: readonly string[], options: GitOptions = {}): string {
  const { status, stdout, stderr } = run(args, options);
  if (status === 0) return stdout.toString("latin1").replace(/\n$/, "");
  throw new Error(stderr.toString().trim() || `“git ${args[0]}” ended with ${status}.`);
}

/** A folder or file on this computer, for node. */
export const gitPath = (args: readonly string[]): string =>
  path.resolve(Buffer.from(git(["rev-parse", ...args]), "latin1").toString());

/** The names that a command with "-z" prints. */
export const listNames = (args: readonly string[], options?: GitOptions): string[] =>
  git([...args, "-z"], options)
    .split("\0")
    .filter(Boolean);

/** Runs the command for these files, however many. */
export const gitOnFiles = (
  args: readonly string[],
  names: readonly string[],
  options?: GitOptions,
): string =>
  names.length > 0
    ? git([...args, "--pathspec-from-file=-", "--pathspec-file-nul"], { ...options, input: names.join("\0") })
    : "";

/**
 * With its time: git reads a file again that was written in the same moment as the index, and would take it for
 * unchanged by a copy that is younger.
 */
export function copyIndex(from: string, to: string): void {
  if (!existsSync(from)) return;
  // Before it is copied: others may write it anew meanwhile.
  const seconds = Math.floor(statSync(from).mtimeMs) / 1000;
  copyFileSync(from, to);
  utimesSync(to, seconds, seconds);
}
