/** The rounds of remote control: send what the agents do, take back what paired phones ask for. */
import { messageOf } from "../../lib/messageOf.ts";
import type { RemoteCommand, RemotePairing } from "../../lib/phone/records.ts";
import { wait } from "../../lib/wait.ts";
import { CloudError } from "../../services/controlPlane/client.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import {
  decideRemotePairing,
  putRemoteSnapshot,
  registerRemoteDevice,
  reportRemoteCommand,
} from "./client.ts";
import { getRemoteDeviceKey } from "./deviceKey.ts";
import { buildRemoteSnapshot, type RemoteSession } from "./snapshot.ts";

/** The agents of this computer as they are at that moment. */
export interface RemoteAgents {
  sessions(): readonly RemoteSession[];
  cancel(id: string): void;
  /** `questionId`: see `RemoteCommand`. */
  followUp(id: string, text: string, questionId?: string | null): Promise<void>;
  /** Asks the user whether the phone may see and control them. */
  approve(pairing: RemotePairing): Promise<boolean>;
}

export interface RemoteLink {
  start(): void;
  /** Answers once phones read nothing any more. */
  stop(): Promise<void>;
}

const ROUND_GAP_MS = 3000;

export function createRemoteLink(agents: RemoteAgents, roundGapMs = ROUND_GAP_MS): RemoteLink {
  let running: AbortController | null = null;
  /** A new chain of rounds waits for the last one's request, so that two never overlap. */
  let chain = Promise.resolve();
  let deviceId: string | null = null;
  const asked = new Set<string>();

  async function rounds(signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      try {
        // Phones see at once what came of their messages.
        if (await round(signal)) continue;
      } catch (error) {
        const status = error instanceof CloudError ? error.status : 0;
        // The cloud refuses this device: nothing more until remote control is switched off and on.
        if (status === 403) return;
        if (status === 404) deviceId = null;
      }
      await wait(roundGapMs, signal);
    }
    if (!running && deviceId) await takeBack(deviceId).catch(() => {});
  }

  /** Phones read what was sent last. */
  async function takeBack(id: string): Promise<void> {
    const work = await putRemoteSnapshot(id, []);
    for (const { id: command } of work?.commands ?? [])
      await reportRemoteCommand(id, command, false, "Remote Control was switched off on the computer.");
  }

  /** Whether phones had asked for something. */
  async function round(signal: AbortSignal): Promise<boolean> {
    deviceId ??= await register();
    if (signal.aborted) return false;
    const id = deviceId;
    const work = await putRemoteSnapshot(id, await buildRemoteSnapshot(agents.sessions()));
    for (const pairing of work?.pairings ?? []) {
      if (signal.aborted) return false;
      if (asked.has(pairing.id)) continue;
      asked.add(pairing.id);
      const approved = await agents.approve(pairing);
      await decideRemotePairing(id, pairing.id, approved).catch(() => {});
    }
    const commands = work?.commands ?? [];
    for (const command of commands) {
      if (signal.aborted) return false;
      await carryOut(id, command);
    }
    return commands.length > 0;
  }

  async function carryOut(device: string, command: RemoteCommand): Promise<void> {
    try {
      if (!agents.sessions().some((session) => session.id === command.agent_id))
        throw new Error("That agent is no longer on this computer.");
      if (command.kind === "stop") agents.cancel(command.agent_id);
      else await agents.followUp(command.agent_id, command.text, command.question_id);
      await reportRemoteCommand(device, command.id, true);
    } catch (error) {
      const message = messageOf(error);
      await reportRemoteCommand(device, command.id, false, message).catch(() => {});
    }
  }

  return {
    start() {
      if (running) return;
      running = new AbortController();
      const { signal } = running;
      chain = chain.then(() => rounds(signal));
    },
    stop() {
      running?.abort();
      running = null;
      return chain;
    },
  };
}

async function register(): Promise<string> {
  const bridge = getDesktopBridge();
  const machine = await bridge?.remote.machine().catch(() => null);
  const version = await bridge?.appVersion().catch(() => "");
  return registerRemoteDevice({
    device_key: getRemoteDeviceKey(),
    name: machine?.name.slice(0, 120) || "This computer",
    platform: machine?.platform ?? "",
    app_version: (version ?? "").slice(0, 40),
  });
}
