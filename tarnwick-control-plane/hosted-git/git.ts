import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { failure } from "../shared/errors.ts";

/**
 * Nothing of the settings, hooks and programs of whoever runs the control plane: what is answered depends on the
 * repository alone. File names are taken as they are, never as patterns.
 */
const ENVIRONMENT = {
  PATH: process.env.PATH,
  LANG: "C.UTF-8",
  GIT_CONFIG_NOSYSTEM: "1",
  GIT_CONFIG_GLOBAL: "/dev/null",
  GIT_LITERAL_PATHSPECS: "1",
  GIT_TERMINAL_PROMPT: "0",
  // Whoever pushes "refs/replace/…" would have everybody else see other files than those that are merged.
  GIT_NO_REPLACE_OBJECTS: "1",
};

const SETTINGS = [
  // The folders are the control plane's own, even where its data came from another user's disk.
  "safe.directory=*",
  "core.quotePath=false",
].flatMap((setting) => ["-c", setting]);

export type Environment = Record<string, string | undefined>;

export const startGit = (
  folder: string,
  args: readonly string[],
  environment: Environment = {},
  /** In a process group of its own. */
  detached = false,
): ChildProcessWithoutNullStreams =>
  spawn("git", [...SETTINGS, ...args], { cwd: folder, env: { ...ENVIRONMENT, ...environment }, detached });

/** With the programs that it has started: one that waits for a silent host would go on, and be waited for. */
function killGit({ pid }: ChildProcessWithoutNullStreams): void {
  try {
    if (pid) process.kill(-pid, "SIGKILL");
  } catch {
    // It has ended.
  }
}

export interface GitOptions {
  input?: string;
  environment?: Environment;
  /** The rest of a longer output is left out, and git stopped. Default: 64 MB. */
  maxBytes?: number;
  /** Exit codes that are an answer. Default: only 0. */
  answers?: readonly number[];
  timeoutMs?: number;
  signal?: AbortSignal;
}

export interface GitOutput {
  code: number;
  bytes: Buffer;
  /** Whole lines, if something was left out. */
  text: string;
  /** Something was left out: there was more, or time ran out. */
  isCut: boolean;
}

const MAX_BYTES = 64 * 1024 * 1024;
const TIMEOUT_MS = 120_000;

/** Runs git in a repository. Whatever a user gave must stand behind "--" or be a full name ("refs/heads/…"). */
export async function git(
  folder: string,
  args: readonly string[],
  {
    input,
    environment,
    maxBytes = MAX_BYTES,
    answers = [0],
    timeoutMs = TIMEOUT_MS,
    signal,
  }: GitOptions = {},
): Promise<GitOutput> {
  signal?.throwIfAborted();
  if (args.some((arg) => arg.includes("\0"))) throw failure(404, "Nothing here has such a name.");
  const child = startGit(folder, args, environment, true);
  const pieces: Buffer[] = [];
  let length = 0;
  let complaint = "";
  let isCut = false;
  const cut = () => {
    isCut = true;
    killGit(child);
  };
  const timer = setTimeout(cut, timeoutMs);
  signal?.addEventListener("abort", cut, { once: true });
  child.stdout.on("data", (piece: Buffer) => {
    if (length < maxBytes) pieces.push(piece.subarray(0, maxBytes - length));
    length += piece.length;
    if (length > maxBytes && !isCut) cut();
  });
  child.stderr.on("data", (piece: Buffer) => {
    if (complaint.length < 4000) complaint += piece;
  });
  // git may have its answer before it has read everything.
  child.stdin.on("error", () => {});
  child.stdin.end(input);
  try {
    const [code] = (await once(child, "close")) as [number | null];
    signal?.throwIfAborted();
    if (!isCut && !answers.includes(code ?? -1)) {
      throw new Error(`git ${args[0]} ended with ${code}: ${complaint.trim()}`);
    }
    const bytes = Buffer.concat(pieces);
    return { code: code ?? -1, bytes, text: isCut ? wholeLines(bytes) : bytes.toString("utf8"), isCut };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
    throw existsSync(folder)
      ? failure(503, "git isn't installed where the control plane runs.")
      : failure(404, "This repository isn't there any more.");
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", cut);
  }
}

function wholeLines(bytes: Buffer): string {
  const end = bytes.lastIndexOf("\n") + 1;
  return end > 0 ? bytes.toString("utf8", 0, end) : new TextDecoder().decode(bytes, { stream: true });
}

/** The output as one word or line. */
export const gitLine = async (folder: string, args: readonly string[], options?: GitOptions) =>
  (await git(folder, args, options)).text.trim();

/** Records that git ends with a zero byte. */
export const splitRecords = (text: string): string[] => text.split("\0").slice(0, -1);
