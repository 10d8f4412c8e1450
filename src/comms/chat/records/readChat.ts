/*
 * Turns parsed JSON of unknown shape into chat records that the rest of the code can rely on.
 * readChat checks the record and hands each pane to readPane, which hands each message to
 * readNode. What is missing gets a default; only what can't be used at all is left out.
 */
import { isRecord } from "../../../lib/isRecord.ts";
import { type ChatNode, type ChatPane, type ChatRecord, MAX_PANES } from "./chatRecord.ts";
import { type Fields, isFiniteNumber, listOf, textOf, textsOf, timeOf } from "./readValues.ts";

/** A stored chat; null for what is none. A slip in one record must not cost the user all the others. */
export function readChat(stored: unknown): ChatRecord | null {
  if (!isRecord(stored) || !textOf(stored.id)) return null;
  // Filtered before it is cut, so that entries which are no records don't take the places of real
  // panes.
  const panes = listOf(stored.panes).filter(isRecord).slice(0, MAX_PANES).map(readPane);
  if (panes.length === 0) return null;
  return {
    id: textOf(stored.id),
    title: textOf(stored.title),
    createdAt: timeOf(stored.createdAt),
    updatedAt: timeOf(stored.updatedAt),
    panes,
    crew: textsOf(stored.crew),
    stacks: textsOf(stored.stacks),
    contextLimit: isFiniteNumber(stored.contextLimit) ? stored.contextLimit : 0,
    ...(stored.pinned ? { pinned: true } : {}),
    ...(textOf(stored.writer) ? { writer: textOf(stored.writer) } : {}),
  };
}

function readPane(stored: Fields): ChatPane {
  const nodes: Record<string, ChatNode> = {};
  for (const [id, node] of Object.entries(isRecord(stored.nodes) ? stored.nodes : {})) {
    // Messages that follow a dropped one keep its id as their parent; a branch through them then
    // begins after the gap.
    if (isRecord(node) && (node.role === "user" || node.role === "assistant")) nodes[id] = readNode(id, node);
  }
  const leaf = textOf(stored.leaf);
  // hasOwn, because a leaf such as "toString" would otherwise be found on the object's prototype.
  return {
    id: textOf(stored.id),
    model: textOf(stored.model),
    persona: textOf(stored.persona) || null,
    nodes,
    leaf: Object.hasOwn(nodes, leaf) ? leaf : null,
  };
}

/**
 * The spread comes first so that the checked fields win, and the key in nodes wins over an id
 * inside the message. Other fields, such as persona, pass as they were stored.
 */
const readNode = (id: string, stored: Fields): ChatNode => ({
  ...(stored as unknown as ChatNode),
  id,
  parent: textOf(stored.parent) || null,
  content: textOf(stored.content),
  createdAt: timeOf(stored.createdAt),
});
