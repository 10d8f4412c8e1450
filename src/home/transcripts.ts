/** Conversations as plain text: to search them, and to tell one agent what was said to another. */
import { saidByUser, spokenIn } from "../agents/session/transcript.ts";
import { findInFiles } from "../agents/storage/sessionFiles.ts";
import type { AgentSession, ListedSession } from "../agents/types.ts";
import { fitTogether, shorten } from "../lib/shorten.ts";

/** The user's own name for it first, and still the one that it had before. */
const titlesOf = ({ name, title = "" }: ListedSession): string[] => (name?.trim() ? [name, title] : [title]);

const transcripts = new WeakMap<ListedSession, string>();

/** Of a session that rests, what its record tells: the titles and the prompts. */
function knownText(session: ListedSession): string {
  let text = transcripts.get(session);
  if (text === undefined) {
    const { displayGoal, goal = "", followUps = [], events } = session;
    const spoken = events ? spokenIn(events) : [];
    text = [...titlesOf(session), displayGoal || goal, ...followUps, ...spoken].join("\n");
    transcripts.set(session, text);
  }
  return text;
}

export const sessionTranscriptText = (session: AgentSession): string => knownText(session);

/** What the user has said in a conversation. Only the longest texts are cut when it doesn't fit. */
export const userWords = (session: AgentSession, most: number): string =>
  shorten(fitTogether(saidByUser(session), most * 0.9).join("\n\n"), most);

/**
 * A conversation in so many characters, for whoever goes on from it. A long one becomes what the user said, and of the
 * rest the end: the next steps follow from that.
 */
export function shortTranscript(session: AgentSession, most: number): string {
  const whole = knownText(session);
  if (whole.length <= most) return whole;
  const head = `What the user said, the oldest first:\n${userWords(session, most / 2)}\n\nHow it went on, to its end:\n…`;
  return head + whole.slice(head.length - most);
}

const lowerCased = new WeakMap<ListedSession, string>();

function searchText(session: ListedSession): string {
  let text = lowerCased.get(session);
  if (text === undefined) {
    text = knownText(session).toLowerCase();
    lowerCased.set(session, text);
  }
  return text;
}

export interface SearchHit {
  id: string;
  title: string;
  snippet: string;
  /** The first of the words that its title doesn't hold. */
  found?: string;
}

const SNIPPET_BEFORE = 40;
const SNIPPET_AFTER = 60;

function snippetAround(session: ListedSession, word: string): string {
  const at = searchText(session).indexOf(word);
  const start = Math.max(0, at - SNIPPET_BEFORE);
  const text = knownText(session).slice(start, at + word.length + SNIPPET_AFTER);
  return (start > 0 ? "…" : "") + onOneLine(text);
}
const onOneLine = (text: string) => text.replace(/\s+/g, " ").trim();

/** None for a query that is too short to search for. */
const wordsOf = (query: string): string[] =>
  query.trim().length < 2 ? [] : query.toLowerCase().split(/\s+/).filter(Boolean);

const isInTitle = (session: ListedSession, word: string): boolean =>
  titlesOf(session).join("\n").toLowerCase().includes(word);

const titlesFirst = (hits: readonly ListedSession[], word: string): ListedSession[] => [
  ...hits.filter((hit) => isInTitle(hit, word)),
  ...hits.filter((hit) => !isInTitle(hit, word)),
];

function toHit(session: ListedSession, words: readonly string[], snippet: string): SearchHit {
  const found = words.find((word) => !isInTitle(session, word));
  return { id: session.id, title: titlesOf(session)[0] || session.goal, snippet, ...(found && { found }) };
}

/**
 * Sessions that hold all the words; those with the first word in their title come first. Of those that rest only the
 * titles and prompts are looked at: `searchRestingSessions` goes on.
 */
export function searchSessions(sessions: readonly ListedSession[], query: string, limit = 20): SearchHit[] {
  const words = wordsOf(query);
  const [first] = words;
  if (!first) return [];
  const hits = sessions.filter((session) => words.every((word) => searchText(session).includes(word)));
  return titlesFirst(hits, first)
    .slice(0, limit)
    .map((session) => toHit(session, words, snippetAround(session, first)));
}

/** Finds the resting sessions that hold all the words, as only the disk can tell. */
export async function searchRestingSessions(
  sessions: readonly ListedSession[],
  query: string,
  limit = 20,
): Promise<SearchHit[]> {
  const words = wordsOf(query);
  const [first] = words;
  if (!first || sessions.every(({ events }) => events)) return [];
  const found = await findInFiles(words);
  const hits = sessions.filter((session) => {
    const missing = words.filter((word) => !searchText(session).includes(word));
    const inFile = found.get(session.id)?.words ?? [];
    return !session.events && missing.length > 0 && missing.every((word) => inFile.includes(word));
  });
  return titlesFirst(hits, first)
    .slice(0, limit)
    .map((session) => toHit(session, words, onOneLine(found.get(session.id)?.snippet ?? "")));
}
