import { spawn } from "node:child_process";
import { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import { messageOf } from "../../src/lib/messageOf.ts";
import type { CommandResult } from "../../src/lib/orchestratorApi.ts";
import { RequestError } from "../requestError.ts";
import { commandEnvironment, exitCode } from "../workspace/shell.ts";

export async function openDownload(url: string, signal: AbortSignal): Promise<Readable> {
  const download = await fetch(url, { signal }).catch((error: unknown) => {
    throw new RequestError(502, `${url} doesn't answer: ${messageOf(error)}`);
  });
  if (!download.ok || !download.body) throw new RequestError(502, `${url} answered with ${download.status}.`);
  return Readable.fromWeb(download.body as never);
}

/** Feeds a command on another computer, which may have no way of its own to where the content lies. */
export async function sendTo(
  sshArgs: string[],
  content: Readable,
  signal: AbortSignal,
): Promise<CommandResult> {
  const ssh = spawn("ssh", sshArgs, { env: commandEnvironment(), signal });
  const ended = new Promise<number>((resolve, reject) => {
    ssh.on("error", reject);
    ssh.on("close", (code, killedBy) => resolve(exitCode(code, killedBy)));
  });
  const [code, stdout, stderr] = await Promise.all([
    ended,
    text(ssh.stdout),
    text(ssh.stderr),
    // A command that ends early says why itself.
    pipeline(content, ssh.stdin).catch(() => {}),
  ]);
  return { code, stdout, stderr };
}
