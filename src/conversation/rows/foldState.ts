/** A thread's rows in the making, and how anything is added to them. */
import { stripActionBlocks } from "./assistantText.ts";
import type { FileRows } from "./fileRows.ts";
import { appendRow, type RowList, type RowNode } from "./rowList.ts";
import type { ThreadRow } from "./types.ts";

/** The thread itself, or a sub-agent that works inside it. */
export interface Speaker {
  list: RowList;
  /** Words that have come since the last row. */
  text: string;
  /** The thought that goes on. */
  thought?: RowNode | undefined;
  todos?: RowNode;
  files: FileRows;
  /** An operation that was told as it began. */
  operation?: { node: RowNode; verb: string; kind: string } | undefined;
}

export interface ThreadFold {
  main: Speaker;
  /** Working sub-agents, by the id that their events carry. */
  helpers: Map<string, Speaker>;
  thinking: string[];
  /** Whether the next reasoning goes on in the last line of `thinking`. */
  isLineOpen: boolean;
  /** Of agents that work side by side, by their keys. */
  names: Map<string, string>;
  /** By agent and tool, the oldest call first. */
  waitingCalls: Map<string, RowNode[]>;
  latestArgs: Map<string, Record<string, unknown>>;
  terminals: Map<string, RowNode>;
  requests: Map<string, RowNode>;
  /** What the agent created, in order. */
  created: { path: string; node: RowNode }[];
  /** Files of which it was said that nobody can tell who changed them. */
  unclear: Set<string>;
  summary: string;
  failed: string;
  liveLabel: string;
  openBrowserUrl: string;
}

export const newSpeaker = (list: RowList): Speaker => ({ list, text: "", files: new Map() });

export const startFold = (): ThreadFold => ({
  main: newSpeaker({ nodes: [] }),
  helpers: new Map(),
  thinking: [],
  isLineOpen: false,
  names: new Map(),
  waitingCalls: new Map(),
  latestArgs: new Map(),
  terminals: new Map(),
  requests: new Map(),
  created: [],
  unclear: new Set(),
  summary: "",
  failed: "",
  liveLabel: "",
  openBrowserUrl: "",
});

export const cardRow = (card: NonNullable<ThreadRow["card"]>): ThreadRow => ({
  type: card.kind,
  icon: "",
  verb: "",
  target: "",
  card,
});

export function addText(speaker: Speaker, text: string, isReport = false): void {
  const shown = stripActionBlocks(text);
  const more = isReport && { isReport };
  if (shown) appendRow(speaker.list, { type: "text", icon: "", verb: "", target: "", text: shown, ...more });
}

export function flush(speaker: Speaker): void {
  addText(speaker, speaker.text);
  speaker.text = "";
}

export function addRow(speaker: Speaker, row: ThreadRow): RowNode {
  flush(speaker);
  return appendRow(speaker.list, row);
}

export const addNote = (speaker: Speaker, icon: string, verb: string, target = "") =>
  addRow(speaker, { type: "sys", icon, verb, target });
