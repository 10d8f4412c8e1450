import { spawn } from "node:child_process";
import { once } from "node:events";
import { rmSync } from "node:fs";
import { type FileHandle, mkdtemp, open, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";
import type { GitOrder } from "../../src/lib/gitOrders.ts";
import type { CommandResult } from "../../src/lib/orchestratorApi.ts";
import { PROCEDURE } from "../git/place.ts";
import { endGroup } from "./processGroups.ts";
import { exitCode, type ShellOptions, shellOf } from "./shell.ts";

/** Until a program that was asked to end has put right what it had begun. */
const PROGRAM_PATIENCE_MS = 10_000;

/** Nobody reads more of what hooks have said. */
const MAX_OUTPUT_BYTES = 10 * 1024 * 1024;

/** A file that only this user could read, and that is gone with the last process that has it open. */
async function openNameless(text: string | Buffer = ""): Promise<FileHandle> {
  const folder = await mkdtemp(path.join(tmpdir(), "tarnwick-"));
  try {
    const file = path.join(folder, "file");
    await writeFile(file, text, { mode: 0o600 });
    return await open(file, "a+");
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** From its end, where there is too much. */
async function readAll(file: FileHandle): Promise<string> {
  const { size } = await file.stat();
  const length = Math.min(size, MAX_OUTPUT_BYTES);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length);
  return buffer.toString("utf8", 0, bytesRead);
}

interface EndOptions extends ShellOptions {
  /** What the text starts by `"$@"`. */
  program?: GitOrder | undefined;
}

/**
 * Runs POSIX shell text that changes a repository. It goes to its end also when this process dies meanwhile: it writes
 * into files, where a pipe without a reader would end it at its next word, and isn't among the process groups that are
 * ended with the service.
 */
export async function runToEnd(
  text: string | Buffer,
  { program, ...options }: EndOptions,
  stopped: AbortSignal,
): Promise<CommandResult> {
  const files: FileHandle[] = [];
  const openOne = async (content?: string | Buffer) => {
    const file = await openNameless(content);
    files.push(file);
    return file;
  };
  try {
    const { shell, args, env, piped } = shellOf(text, options);
    const [stdout, stderr] = [await openOne(), await openOne()];
    const script = piped === undefined ? [] : [(await openOne(piped)).fd];
    const order = program ? (await openOne(JSON.stringify(program))).fd : ("ignore" as const);
    const named = program ? [shell, process.execPath, fileURLToPath(PROCEDURE)] : [];
    const stdio = [order, stdout.fd, stderr.fd, ...script];
    const child = spawn(shell, [...args, ...named], { cwd: options.cwd, env, stdio, detached: true });
    const ended = once(child, "exit");
    const stop = () => child.pid && endGroup(child.pid, program && PROGRAM_PATIENCE_MS);
    stopped.addEventListener("abort", stop, { once: true });
    if (stopped.aborted) stop();
    try {
      const [code, signal] = await ended;
      return { code: exitCode(code, signal), stdout: await readAll(stdout), stderr: await readAll(stderr) };
    } finally {
      stopped.removeEventListener("abort", stop);
    }
  } finally {
    await Promise.all(files.map((file) => file.close()));
  }
}
