/** One prompt for the agent inside a sandbox. */
import path from "node:path";
import type { SessionEvent } from "../../src/lib/sessionEvents.ts";
import { MADE_ENVIRONMENT_VARIABLE } from "../../tarnwick-orchestrator/settings.ts";
import type { FromAgent, Said, Task } from "../../tarnwick-orchestrator/unattended/protocol.ts";
import { lineReader } from "../sandbox/keeperMessages.ts";
import { ownPrograms } from "../sandbox/ownPrograms.ts";
import type { Sandbox } from "../sandbox/sandbox.ts";

export interface AgentTurn {
  /** The folder that the agent works in, as it is named inside. */
  root: string;
  /** The sandbox's door to the models. */
  models: string;
  task: Task;
  signal: AbortSignal;
  onSession(id: string): void;
  onEvent(event: SessionEvent): void;
  /** Handed the way to say something while it works; answers whether the agent heard it. */
  onStart(say: (text: string) => Promise<boolean>): void;
}

/** Ends with the prompt; what came of it is told by the events. */
export async function runAgentTurn(sandbox: Sandbox, turn: AgentTurn): Promise<void> {
  const waiting = new Map<number, (isHeard: boolean) => void>();
  let count = 0;
  let complaints = "";
  const read = lineReader((line) => {
    const message = JSON.parse(line) as FromAgent;
    if ("session" in message) turn.onSession(message.session);
    else if ("event" in message) turn.onEvent(message.event);
    else waiting.get(message.said)?.(message.isHeard);
  });
  try {
    const { agent } = await ownPrograms();
    const { code } = await sandbox.run(process.execPath, [agent], {
      cwd: turn.root,
      environment: {
        ...sandbox.compiled,
        PORT: "0",
        BIND_ADDR: "127.0.0.1",
        OSTREL_MODELS_URL: turn.models,
        TARNWICK_ORCH_DATA: path.posix.join(sandbox.home, ".tarnwick/agent"),
        TARNWICK_WORKSPACE_ROOT: turn.root,
        [MADE_ENVIRONMENT_VARIABLE]: "1",
      },
      signal: turn.signal,
      onOutput(text, stream) {
        if (stream === "stderr") complaints = (complaints + text).slice(-2000);
        else read(text);
      },
      onStart(write) {
        write(`${JSON.stringify(turn.task)}\n`);
        turn.onStart((text) => {
          count += 1;
          const id = count;
          const heard = new Promise<boolean>((resolve) => waiting.set(id, resolve));
          write(`${JSON.stringify({ say: text, id } satisfies Said)}\n`);
          return heard;
        });
      },
    });
    if (code !== 0) throw new Error(`The agent ended unexpectedly (${code}). ${complaints.trim()}`.trim());
  } finally {
    for (const resolve of waiting.values()) resolve(false);
  }
}
