import type { SessionEventFields, SessionEventType } from "../../src/lib/sessionEvents.ts";
import type { Guidance } from "../agent/guidance.ts";
import type { History } from "../agent/history.ts";
import type { IsIgnored } from "../agent/ignoreFiles.ts";
import type { KnownFiles } from "../agent/knownFiles.ts";
import type { LongTexts } from "../agent/longTexts.ts";
import type { TerminalRuns } from "../agent/terminalRuns.ts";
import type { EmitEvent, Tool } from "../agent/tool.ts";
import type { ChangeRecorder } from "../changes/changeRecorder.ts";
import type { ServerQuestions } from "../mcp/runtime.ts";
import type { MemoryStore } from "../memory/memoryStore.ts";
import type { ModelClient } from "../model/modelClient.ts";
import type { AllowedCommands } from "../permissions/allowedCommands.ts";
import type { PermissionGate } from "../permissions/permissionGate.ts";
import type { Hider } from "../secretForms.ts";
import type { PendingCards } from "./cards.ts";
import type { EventLog } from "./eventLog.ts";
import type { SessionRecord } from "./sessionRecord.ts";
import type { Spending } from "./spending.ts";

/** What agents of all sessions share. */
export interface AgentServices {
  model: ModelClient;
  memory: MemoryStore;
  changes: ChangeRecorder;
  allowedCommands: AllowedCommands;
  /** Tools of the MCP servers that are set up for a folder. */
  mcp: {
    agentTools(root: string, questions: ServerQuestions): Promise<unknown>;
    toolsNow(root: string): Tool[];
  };
  /** For the secrets that all commands get; on the user's own computer they get none. */
  hider: Hider;
  firstRetryMs: number;
}

/** What belongs to one session and stays from turn to turn. */
export interface SessionParts {
  record: SessionRecord;
  /** Of the agent that answers the user. */
  history: History;
  log: EventLog;
  cards: PendingCards;
  permissions: PermissionGate;
  terminals: TerminalRuns;
  texts: LongTexts;
  /** MCP servers without which the latest turn went on; the user knows. */
  missingServers: string[];
  /** By agent key. */
  knownFiles: Map<string, KnownFiles>;
  /** Keeps the record as it is now, for a process that may not live to the end. */
  save: () => void;
}

/** Reports an event of an agent, or with null one of the whole session. */
export type EmitFor = <T extends SessionEventType>(
  agent: string | null,
  type: T,
  fields: SessionEventFields<T>,
  id?: string,
) => void;

export const eventsOf =
  (emit: EmitFor, agent: string | null): EmitEvent =>
  (type, fields, id) =>
    emit(agent, type, fields, id);

/** What the agents of one turn have in common. */
export interface TurnScope {
  services: AgentServices;
  session: SessionParts;
  signal: AbortSignal;
  emit: EmitFor;
  spending: Spending;
  mcpTools: () => readonly Tool[];
  guidance: Guidance;
  isIgnored: IsIgnored;
}
