import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { PassThrough, Readable } from "node:stream";
import { startOnPty } from "../../system/ptyProgram.ts";
import { endGroup, releaseGroup, trackGroup } from "./processGroups.ts";
import { commandEnvironment, type ShellCommand, usersShell } from "./shell.ts";

const END_OF_INPUT = "\x04";

/**
 * Runs a command in a pseudo-terminal, so that programs write colours and columns as in a terminal window.
 * Both outputs arrive as one. Nobody can type: a program that reads input gets its end.
 */
export function runInTerminal(text: string, cwd: string): ShellCommand {
  // A terminal has no further pipe for the text, so it goes through a file that only this user can read.
  const folder = mkdtempSync(path.join(tmpdir(), "tarnwick-"));
  const script = path.join(folder, "command");
  writeFileSync(script, text, { mode: 0o600 });
  const terminal = startOnPty(usersShell(), ["-c", 'c=$(cat "$0"); rm -f "$0"; eval "$c"', script], {
    cwd,
    cols: 120,
    rows: 40,
    name: "xterm-256color",
    env: { ...commandEnvironment({ isUsers: true }), PAGER: "cat", GIT_PAGER: "cat" },
  });
  trackGroup(terminal.pid);
  terminal.write(END_OF_INPUT);
  const stdout = new PassThrough();
  // A terminal ends lines with two characters, which may come apart.
  let held = "";
  terminal.onData((data) => {
    const all = held + data;
    held = all.endsWith("\r") ? "\r" : "";
    stdout.write(all.slice(0, all.length - held.length).replaceAll("\r\n", "\n"));
  });
  const finished = new Promise<number>((resolve) => {
    terminal.onExit(({ exitCode, signal }) => {
      releaseGroup(terminal.pid);
      rmSync(folder, { recursive: true, force: true });
      stdout.once("close", () => resolve(signal ? 128 + signal : exitCode));
      stdout.end(held);
    });
  });
  return {
    group: terminal.pid,
    stdout,
    stderr: Readable.from([]),
    finished,
    end: () => endGroup(terminal.pid),
  };
}
