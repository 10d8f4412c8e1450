/** Commands that concern the session itself rather than being a message to it. */

import {
  expandedCommands,
  type FieldCommands,
  memoryCommands,
  type Suggestion,
} from "../../../agents/commands/index.ts";
import { formatLoopInterval, startSessionLoop, stopSessionLoop } from "../../../agents/sessionLoops.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import type { PromptInput } from "../input/usePromptInput.ts";
import { NO_CLOUD_TASK } from "../prepareMessage.ts";
import { parseLoopArgs } from "./loopArgs.ts";

interface Session {
  agentId: string;
  input: Pick<PromptInput, "clear" | "currentText" | "writeAndFocus">;
  report(notice: string): void;
  /** Throws the words of a hook that refuses the message. */
  check(message: string): Promise<void>;
  /** Without these their commands are messages like any other. */
  onQueue?(text: string): void;
  onSideChat?(question: string): void;
  onInCloud?(prompt: string): Promise<string>;
  onFork?(): void;
  onCompact?(): void;
}

/** What can be typed behind "/" in a thread. */
export function threadCommands(
  { onQueue, onSideChat, onInCloud, onFork, onCompact }: Partial<Session>,
  sources: Parameters<FieldCommands>[0],
): readonly Suggestion[] {
  const own = [
    onQueue && { text: "/loop", hint: "Repeat a prompt while this chat is idle: /loop 10m check CI" },
    onSideChat && { text: "/side", hint: "Ask about this conversation without interrupting it" },
    onInCloud && { text: "/in-cloud", hint: "Let a cloud agent go on with it" },
    onFork && { text: "/fork", hint: "Go on in a copy of this conversation" },
    onCompact && { text: "/compact", hint: "Go on in a new conversation with a summary of this one" },
  ];
  return [
    ...own.filter((command) => command !== undefined),
    ...memoryCommands(),
    ...expandedCommands(sources),
  ];
}

/** Answers whether the text was such a command. */
export function runOwnCommand(text: string, session: Session): boolean {
  const [, name = "", rest = ""] = /^\/(loop|in-cloud|side|btw|fork|compact)(?:\s+(.*))?$/is.exec(text) ?? [];
  const args = rest.trim();
  switch (name.toLowerCase()) {
    case "loop":
      if (!session.onQueue) return false;
      void carryOut("/loop", args, session, () => changeLoop(args, session));
      return true;
    case "in-cloud": {
      const { onInCloud, report } = session;
      if (!onInCloud) return false;
      void carryOut("/in-cloud", args, session, () => {
        if (!args) throw new Error(NO_CLOUD_TASK);
        report("Starting a cloud agent…");
        return onInCloud(args);
      });
      return true;
    }
    case "side":
    case "btw":
      if (!session.onSideChat) return false;
      session.onSideChat(args);
      session.input.clear();
      return true;
    case "fork":
    case "compact": {
      const run = name.toLowerCase() === "fork" ? session.onFork : session.onCompact;
      if (!run || args) return false;
      session.input.clear();
      run();
      return true;
    }
  }
  return false;
}

/** Nothing the user wrote is lost when it fails, nor what was written since. */
async function carryOut(
  command: string,
  args: string,
  { input, report }: Session,
  work: () => string | Promise<string>,
): Promise<void> {
  input.clear();
  try {
    report(await work());
  } catch (error) {
    // Behind the blank the suggestions close, which would hide the notice.
    if (!input.currentText().trim()) input.writeAndFocus(`${command} ${args}`);
    report(messageOf(error));
  }
}

/** Answers what to tell the user. */
async function changeLoop(
  args: string,
  { agentId, check }: Pick<Session, "agentId" | "check">,
): Promise<string> {
  if (/^(stop|off|cancel)$/i.test(args))
    return stopSessionLoop(agentId) ? "Loop stopped." : "No loop is running here.";
  const loop = parseLoopArgs(args);
  if ("error" in loop) throw new Error(loop.error);
  await check(loop.prompt);
  startSessionLoop(agentId, loop.everyMs, loop.prompt);
  return `Looping every ${formatLoopInterval(loop.everyMs)} while this chat is idle. /loop stop to end.`;
}
