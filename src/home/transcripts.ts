/** Conversations as plain text: to search them, and to tell one agent what was said to another. */
import { incrementalFold } from "../agents/session/incremental.ts";
import type { AgentSession } from "../agents/types.ts";

/** Words of the agent that follow one another belong to one piece. */
const piecesOf = incrementalFold(
  () => ({ pieces: [] as string[], isOpen: false }),
  (state, event) => {
    const { pieces } = state;
    if (event.type === "token") {
      if (state.isOpen) pieces[pieces.length - 1] += event.text ?? "";
      else if (event.text) pieces.push(event.text);
      state.isOpen ||= Boolean(event.text);
      return;
    }
    if (state.isOpen && event.type === "round_summary" && event.retracted) pieces.pop();
    state.isOpen = false;
    if (event.type === "session_started") pieces.push(event.goal ?? "");
    else if (event.type === "steered") pieces.push(event.message ?? "");
    else if (event.type === "agent_completed") pieces.push(event.summary ?? "");
  },
);

/** The user's own name for it first, and still the one that it had before. */
const titlesOf = ({ name, title = "" }: AgentSession): string[] => (name?.trim() ? [name, title] : [title]);

const transcripts = new WeakMap<AgentSession, string>();

export function sessionTranscriptText(session: AgentSession): string {
  let text = transcripts.get(session);
  if (text === undefined) {
    const { displayGoal, goal = "", followUps = [], events } = session;
    text = [...titlesOf(session), displayGoal || goal, ...followUps, ...piecesOf(events).pieces].join("\n");
    transcripts.set(session, text);
  }
  return text;
}

const lowerCased = new WeakMap<AgentSession, string>();

function searchText(session: AgentSession): string {
  let text = lowerCased.get(session);
  if (text === undefined) {
    text = sessionTranscriptText(session).toLowerCase();
    lowerCased.set(session, text);
  }
  return text;
}

export interface SearchHit {
  id: string;
  title: string;
  snippet: string;
}

const SNIPPET_BEFORE = 40;
const SNIPPET_AFTER = 60;

function snippetAround(session: AgentSession, word: string): string {
  const at = searchText(session).indexOf(word);
  const start = Math.max(0, at - SNIPPET_BEFORE);
  const text = sessionTranscriptText(session).slice(start, at + word.length + SNIPPET_AFTER);
  return `${start > 0 ? "…" : ""}${text.replace(/\s+/g, " ").trim()}`;
}

/** Sessions that hold all the words; those with the first word in their title come first. */
export function searchSessions(sessions: readonly AgentSession[], query: string, limit = 20): SearchHit[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  const [first] = words;
  if (!first || query.trim().length < 2) return [];
  const hits = sessions.filter((session) => words.every((word) => searchText(session).includes(word)));
  const [inTitle, others] = [true, false].map((wanted) =>
    hits.filter((hit) => titlesOf(hit).join("\n").toLowerCase().includes(first) === wanted),
  );
  return [...(inTitle ?? []), ...(others ?? [])].slice(0, limit).map((session) => ({
    id: session.id,
    title: titlesOf(session)[0] || session.goal,
    snippet: snippetAround(session, first),
  }));
}
