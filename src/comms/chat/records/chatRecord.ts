/** One chat as it is kept: plain values, replaced whole on every change. */
import { clipLine } from "../../../lib/format/clip.ts";

/** A knowledge passage that an answer was given, under the number by which it cites it. */
export interface KnowledgeHit {
  n: number;
  title: string;
  /** Name of the knowledge stack. */
  stack: string;
  /** Of a web page; else "". */
  url: string;
  text: string;
}

export interface ChatNode {
  id: string;
  /** The message that this one follows; null for a first message. */
  parent: string | null;
  role: "user" | "assistant";
  /** The message as it was sent, or the answer in Markdown, which grows while it streams. */
  content: string;
  createdAt: number;
  /** Who answered; `personaName` is the name at that time. */
  model?: string;
  persona?: string | null;
  personaName?: string;
  /** Left out of what models see. */
  hidden?: boolean;
  /** Why the answer failed. */
  error?: string;
  sources?: KnowledgeHit[];
  /** Came in a file, which anybody may have written. */
  imported?: boolean;
}

/** A column of a chat with a model of its own. */
export interface ChatPane {
  id: string;
  model: string;
  persona: string | null;
  /** Every message ever written here, on all branches. */
  nodes: Readonly<Record<string, ChatNode>>;
  /** The last message of the branch that is shown; null shows none. */
  leaf: string | null;
}

export interface ChatRecord {
  id: string;
  title: string;
  createdAt: number;
  updatedAt: number;
  panes: readonly ChatPane[];
  /** Personas that answer one after another, in a chat with one pane. */
  crew: readonly string[];
  /** Knowledge stacks searched for every prompt. */
  stacks: readonly string[];
  /** How many earlier messages an answer sees; 0: all. */
  contextLimit: number;
  pinned?: boolean;
  /** Whose chat it is, by mail address. Of earlier versions it belongs to whoever looks at it first. */
  writer?: string | undefined;
}

export const MAX_PANES = 4;
export const MAX_CREW = 6;
export const MAX_STACKS = 10;
export const MAX_TITLE = 200;
export const NEW_CHAT_TITLE = "New chat";

let counter = 0;

export function makeChatId(prefix = "n"): string {
  counter = (counter + 1) % 1_000_000;
  const random = Array.from({ length: 4 }, () => Math.floor(Math.random() * 36).toString(36)).join("");
  return prefix + Date.now().toString(36) + counter.toString(36) + random;
}

export const newPane = (model: string, persona: string | null = null): ChatPane => ({
  id: makeChatId("p"),
  model,
  persona,
  nodes: {},
  leaf: null,
});

export function newChat(model: string): ChatRecord {
  const now = Date.now();
  return {
    id: makeChatId("c"),
    title: NEW_CHAT_TITLE,
    createdAt: now,
    updatedAt: now,
    panes: [newPane(model)],
    crew: [],
    stacks: [],
    contextLimit: 0,
  };
}

export const titleFromText = (text: string): string => clipLine(text, 60, 57) || NEW_CHAT_TITLE;

/** Looks in the title and in every message, also in those of other branches. */
export function chatMatchesQuery(chat: ChatRecord, query: string): boolean {
  const wanted = query.trim().toLowerCase();
  const holds = (text: string) => text.toLowerCase().includes(wanted);
  return (
    !wanted ||
    holds(chat.title) ||
    chat.panes.some(({ nodes }) => Object.values(nodes).some(({ content }) => holds(content)))
  );
}
