/*
 * Runs shell commands and lets long ones go on in the background. `shellTool` starts a command,
 * and `checkTerminalTool` finds it again in `terminals` by the id that the first answer gave. Both
 * wait inside `recordChanges` and describe the outcome through `report`.
 */
import { z } from "zod";
import { terminalText } from "../../../src/lib/ansi/parseAnsi.ts";
import { isPlainRemoteGit } from "../../git/remoteCommand.ts";
import type { CommandRun } from "../../workspace/commandRun.ts";
import { recordChanges } from "../recordChanges.ts";
import { waitForRun } from "../terminalRuns.ts";
import { defineTool, ToolError } from "../tool.ts";

const MAX_CHARACTERS = 30_000;

/**
 * Takes the output out of the run, so the next call gives just what came since. An exit code of
 * null means the command hasn't ended; empty output leaves no blank line.
 */
function report(run: CommandRun): string {
  const output = terminalText(run.takeOutput()).trimEnd();
  const state =
    run.exitCode === null
      ? `Still running in the background as ${run.id}. Use check_terminal to wait for it, read on or stop it.`
      : `Exit code ${run.exitCode}`;
  return [output, state].filter(Boolean).join("\n");
}

export const shellTool = defineTool({
  name: "shell",
  access: "run",
  longest: MAX_CHARACTERS,
  description:
    "Runs a shell command in the workspace folder and gives its output. It can't answer questions of the command. A command that takes longer than wait_seconds goes on in the background; start servers with a small number.",
  parameters: z.object({
    command: z.string().min(1),
    cwd: z.string().optional().describe("Folder to run in, if not the workspace folder"),
    wait_seconds: z.int().min(1).max(1800).default(180),
  }),
  async run({ command, cwd, wait_seconds }, context) {
    const { folders, permissions, terminals, ask, gitAccess, emit, signal } = context;
    const place = folders.placeOfCommand(cwd);
    // Comes first, so that neither git access is fetched nor a command started before the check
    // has passed.
    await permissions.checkCommand(command, place, ask);
    const access = isPlainRemoteGit(command) ? await gitAccess(place.absolute) : "";
    const run = await recordChanges(context, async () => {
      // An abort that came during the steps before must not start the command any more.
      signal.throwIfAborted();
      const started = terminals.start(command, place.absolute, emit, access);
      await waitForRun(started, wait_seconds, signal);
      return started;
    });
    const text = report(run);
    // Both 0 and null pass, so a command that is still running counts as a success.
    if (run.exitCode) throw new ToolError(text);
    return text;
  },
});

export const checkTerminalTool = defineTool({
  name: "check_terminal",
  access: "run",
  longest: MAX_CHARACTERS,
  goesOn: true,
  description: "Waits for a background command and gives its new output, or stops it.",
  parameters: z.object({
    id: z.string().describe("The id that shell gave"),
    wait_seconds: z.int().min(0).max(1800).default(30),
    stop: z.boolean().default(false),
  }),
  async run({ id, wait_seconds, stop }, context) {
    const run = context.terminals.get(id);
    if (!run) throw new ToolError(`No background command has the id ${id}.`);
    if (stop) run.stop();
    // A stopped command gets up to 5 seconds to end, whatever `wait_seconds` says, so that the
    // report can give its exit code.
    await recordChanges(context, () => waitForRun(run, stop ? 5 : wait_seconds, context.signal));
    // Unlike in shell, a code other than 0 isn't thrown here, so the end of a stopped command is
    // an ordinary answer.
    return report(run);
  },
});
