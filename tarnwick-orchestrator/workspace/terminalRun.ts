import { rmSync, writeFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import * as pty from "@lydell/node-pty";
import type { CommandResult } from "../../src/lib/orchestratorApi.ts";
import { endGroup, releaseGroup, trackGroup } from "./processGroups.ts";
import { commandEnvironment } from "./shell.ts";

const END_OF_INPUT = "\x04";

/**
 * Runs a command in a pseudo-terminal, so that programs write colours and columns as in a terminal window.
 * Both outputs arrive as one. Nobody can type: a program that reads input gets its end.
 */
export async function runInTerminal(text: string, cwd: string, signal: AbortSignal): Promise<CommandResult> {
  // A terminal has no further pipe for the text, so it goes through a file that only this user can read.
  const folder = await mkdtemp(path.join(tmpdir(), "tarnwick-"));
  const script = path.join(folder, "command");
  writeFileSync(script, text, { mode: 0o600 });
  try {
    const terminal = pty.spawn("sh", ["-c", 'c=$(cat "$0"); rm -f "$0"; eval "$c"', script], {
      cwd,
      cols: 120,
      rows: 40,
      name: "xterm-256color",
      env: { ...commandEnvironment(), PAGER: "cat", GIT_PAGER: "cat" },
    });
    trackGroup(terminal.pid);
    const end = () => endGroup(terminal.pid);
    signal.addEventListener("abort", end, { once: true });
    terminal.write(END_OF_INPUT);
    const output: string[] = [];
    terminal.onData((data) => output.push(data));
    const exit = await new Promise<{ exitCode: number; signal?: number }>((resolve) =>
      terminal.onExit(resolve),
    );
    signal.removeEventListener("abort", end);
    releaseGroup(terminal.pid);
    const code = exit.signal ? 128 + exit.signal : exit.exitCode;
    return { code, stdout: output.join("").replaceAll("\r\n", "\n"), stderr: "" };
  } finally {
    rmSync(script, { force: true });
    await rm(folder, { recursive: true, force: true });
  }
}
