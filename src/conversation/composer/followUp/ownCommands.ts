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
  input: Pick<PromptInput, "clear" | "writeAndFocus">;
  report(notice: string): void;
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
      session.input.clear();
      session.report(changeLoop(session.agentId, args));
      return true;
    case "in-cloud":
      if (!session.onInCloud) return false;
      void goOnInCloud(args, session.onInCloud, session);
      return true;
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

function changeLoop(agentId: string, args: string): string {
  if (/^(stop|off|cancel)$/i.test(args))
    return stopSessionLoop(agentId) ? "Loop stopped." : "No loop is running here.";
  const loop = parseLoopArgs(args);
  if ("error" in loop) return loop.error;
  startSessionLoop(agentId, loop.everyMs, loop.prompt);
  return `Looping every ${formatLoopInterval(loop.everyMs)} while this chat is idle. /loop stop to end.`;
}

async function goOnInCloud(
  task: string,
  onInCloud: (prompt: string) => Promise<string>,
  { input, report }: Session,
): Promise<void> {
  if (!task) {
    // Behind the blank the suggestions close, which would hide the notice.
    input.writeAndFocus("/in-cloud ");
    return report(NO_CLOUD_TASK);
  }
  input.clear();
  report("Starting a cloud agent…");
  report(await onInCloud(task).catch((error: unknown) => messageOf(error)));
}
