/** What is kept of a session while its events lie on the disk only. */
import { isRecord } from "../../lib/isRecord.ts";
import type { SessionNotes } from "../../lib/storedSessions.ts";
import { changedFilesOf } from "../session/changedFiles.ts";
import { spokenIn } from "../session/transcript.ts";
import type { AgentSession, ListedSession, RestingSession } from "../types.ts";
import { PIECE_LENGTH, parse } from "./sessionText.ts";

/** To be raised when a head of earlier versions can't do for the list any more: all are made again then. */
const FORMAT = 1;

/** The record of a session that has ended, whose events stay on the disk. */
export const withoutEvents = (session: AgentSession): RestingSession => ({
  ...session,
  status: session.status === "failed" ? "failed" : "completed",
  events: null,
  changes: changedFilesOf(session),
});

export function withEvents(session: RestingSession, events: AgentSession["events"]): AgentSession {
  const { changes: _, ...head } = session;
  return { ...head, events };
}

export const headText = (session: ListedSession): string =>
  JSON.stringify({ format: FORMAT, session: session.events ? withoutEvents(session) : session });

export function readHead(text: string | null): RestingSession | null {
  const head = parse(text);
  if (!isRecord(head) || head.format !== FORMAT || !isRecord(head.session)) return null;
  return head.session as unknown as RestingSession;
}

/** For the list and the search. What was said may be long, so pieces of it go ahead. */
export function notesOf(session: AgentSession): { pieces: string[]; notes: SessionNotes } {
  const words = spokenIn(session.events).join("\n");
  const wordPieces = Math.floor(words.length / PIECE_LENGTH);
  const cut = (_: unknown, at: number) => words.slice(at * PIECE_LENGTH, (at + 1) * PIECE_LENGTH);
  return {
    pieces: Array.from({ length: wordPieces }, cut),
    notes: { head: headText(session), words: words.slice(wordPieces * PIECE_LENGTH), wordPieces },
  };
}
