/** What a paired phone sees of the agents on this computer. */
import { clip } from "../../lib/format/clip.ts";
import { lastSegment } from "../../lib/paths.ts";
import type { RemoteAgentSnapshot, RemoteLine } from "../../lib/phone/records.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";

/** The members of a session that are sent, or that decide what is sent. */
export interface RemoteSession {
  id: string;
  title: string;
  goal: string;
  displayGoal?: string;
  status: string;
  workspaceRoot?: string;
  createdAt: number;
  /** When the newest prompt began. */
  turnStartedAt?: number;
  finishedAt?: number;
  archived?: boolean;
  events: readonly SessionEvent[];
  followUps?: readonly string[];
  /** Messages that wait for the agent. */
  queued?: readonly string[];
  /** What the agent asks the user, in words. */
  question?: string | undefined;
  /** Names it when a message can answer it. */
  questionId?: string | undefined;
  /** In place of the events of one that rests: they are on the disk. */
  read?(): Promise<ReadEvents>;
  /** The events by prompt; without them all messages of the user stand at the end. */
  turns?(): readonly (readonly SessionEvent[])[];
}

/** What the events of a session tell. */
interface ReadEvents extends Pick<RemoteSession, "question" | "questionId"> {
  lines: readonly RemoteLine[];
}

const MOST_SESSIONS = 30;
const MOST_LINES = 60;
const LONGEST_LINE = 2000;

export function buildRemoteSnapshot(sessions: readonly RemoteSession[]): Promise<RemoteAgentSnapshot[]> {
  const updatedAt = (session: RemoteSession) =>
    session.finishedAt ?? session.turnStartedAt ?? session.createdAt;
  const sent = sessions
    .filter((session) => !session.archived)
    .sort((a, b) => updatedAt(b) - updatedAt(a))
    .slice(0, MOST_SESSIONS)
    .map(async (session) => {
      const { question, questionId, lines } = (await session.read?.()) ?? readOpen(session);
      return {
        id: session.id.slice(0, 80),
        title: (session.title || session.goal).slice(0, 200),
        status: question ? "waiting" : session.status,
        workspace: lastSegment(session.workspaceRoot ?? "").slice(0, 200),
        updated_at: new Date(updatedAt(session)).toISOString(),
        lines: [...lines],
        ...(questionId && { question_id: questionId }),
      };
    });
  return Promise.all(sent);
}

/** Records are replaced, never changed: only those of agents at work are read anew in each round. */
const known = new WeakMap<RemoteSession, ReadEvents>();
export function readOpen(session: RemoteSession): ReadEvents {
  const { question, questionId } = session;
  const read = known.get(session) ?? { question, questionId, lines: buildRemoteLines(session) };
  known.set(session, read);
  return read;
}

/** The transcript as short lines: the goal and the latest ones. */
export function buildRemoteLines(session: RemoteSession): RemoteLine[] {
  const prompts = [session.displayGoal || session.goal, ...(session.followUps ?? [])];
  const turns = session.turns?.() ?? [session.events];
  const lines = prompts.flatMap((text, turn) => [{ kind: "you", text }, ...linesOfTurn(turns[turn] ?? [])]);
  for (const text of session.queued ?? []) lines.push({ kind: "you", text });
  if (session.question) lines.push({ kind: "agent", text: session.question });
  const kept = lines.length > MOST_LINES ? [...lines.slice(0, 1), ...lines.slice(1 - MOST_LINES)] : lines;
  return kept.map(({ kind, text }) => ({ kind, text: shortened(text) }));
}

function linesOfTurn(events: readonly SessionEvent[]): RemoteLine[] {
  const lines: RemoteLine[] = [];
  let answer = "";
  const flushAnswer = () => {
    if (answer.trim()) lines.push({ kind: "agent", text: answer.trim() });
    answer = "";
  };
  for (const event of events) {
    if (event.type === "token") {
      answer += event.text ?? "";
      continue;
    }
    // Told beside the answer, while it may still be taken back.
    if (event.type === "status" || event.type === "usage") continue;
    if (event.type === "round_summary" && event.retracted) answer = "";
    flushAnswer();
    const line = lineOf(event);
    // The summary is mostly the answer that was just said, and a session fails with the words of its agent.
    const last = lines.at(-1);
    const isSaid = line?.kind !== "tool" && last?.kind === line?.kind && last?.text === line?.text;
    if (line && !isSaid) lines.push(line);
  }
  flushAnswer();
  return lines;
}

function lineOf(event: SessionEvent): RemoteLine | null {
  switch (event.type) {
    case "tool_call":
      return { kind: "tool", text: toolText(event.tool, event.args) };
    case "diff":
      return { kind: "tool", text: `edited ${event.path}` };
    case "intent":
      return { kind: "info", text: event.text };
    case "agent_completed":
      return event.summary ? { kind: "agent", text: event.summary.trim() } : null;
    case "agent_failed":
      return { kind: "error", text: event.error };
    default:
      return null;
  }
}

function toolText(tool: string, args: Record<string, unknown> | undefined): string {
  if (args?.command != null) return `$ ${args.command}`;
  const name = tool.replaceAll("_", " ");
  return args?.path != null ? `${name} ${args.path}` : name;
}

const shortened = (text: string): string => clip(text, LONGEST_LINE);
