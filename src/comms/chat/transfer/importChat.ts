/** A chat from a file: one of our own exports, or a plain list of messages from elsewhere. */
import { isRecord } from "../../../lib/isRecord.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import {
  type ChatNode,
  type ChatPane,
  type ChatRecord,
  MAX_PANES,
  MAX_TITLE,
  makeChatId,
  newChat,
  newPane,
  titleFromText,
} from "../records/chatRecord.ts";
import { activeBranch, appendChatNode, latestDescendant } from "../records/messageTree.ts";
import { type Fields, isFiniteNumber, textOf, timeOf } from "../records/readValues.ts";

const MAX_CONTENT = 200_000;
const MAX_LISTED = 2000;
const MAX_NODES = 5000;
const MAX_MODEL = 200;
const MAX_PERSONA_NAME = 120;
const MAX_CONTEXT = 200;
const IMPORTED = "Imported chat";

/**
 * The shape decides: an array at the top is read as a list of messages, anything else must hold
 * `chat.panes` as an array or it throws. Beyond that, odd values are replaced or dropped rather
 * than refused.
 */
export function importChat(text: string, defaultModel: string): ChatRecord {
  const file = parseJson(text);
  if (Array.isArray(file)) return fromList(file, defaultModel);
  const chat = isRecord(file) ? file.chat : null;
  if (!isRecord(chat) || !Array.isArray(chat.panes)) {
    throw new Error("That file isn't a Tarnwick chat export.");
  }
  // An entry that is no object still takes a place, as an empty pane with the default model.
  const panes = chat.panes
    .slice(0, MAX_PANES)
    .map((pane) => readPane(isRecord(pane) ? pane : {}, defaultModel));
  // Must be a number: "10" as text counts as 0. The result is rounded and kept within 0 to
  // MAX_CONTEXT, so 500 becomes 200.
  const limit = isFiniteNumber(chat.contextLimit) ? chat.contextLimit : 0;
  // Only the title, the limit and the panes come from the file; the id and the rest are those of a
  // new chat. If the file has no panes, the new chat keeps its own.
  return {
    ...newChat(defaultModel),
    title: textOf(chat.title, MAX_TITLE) || IMPORTED,
    contextLimit: Math.max(0, Math.min(MAX_CONTEXT, Math.round(limit))),
    ...(panes.length > 0 && { panes }),
  };
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new Error(`That file isn't JSON: ${messageOf(error)}`);
  }
}

const roleOf = ({ role }: Fields): ChatNode["role"] | null =>
  role === "user" || role === "assistant" ? role : null;

function fromList(list: unknown[], defaultModel: string): ChatRecord {
  const chat = newChat(defaultModel);
  let pane = chat.panes[0] ?? newPane(defaultModel);
  // The cut comes before the filter, so unusable entries count towards MAX_LISTED too.
  for (const message of list.slice(0, MAX_LISTED).filter(isRecord)) {
    const role = roleOf(message);
    if (!role) continue;
    const content = textOf(message.content, MAX_CONTENT);
    // The pane that comes back is the input for the next message; that is how the list becomes one
    // chain.
    [pane] = appendChatNode(pane, { role, content, imported: true });
  }
  const [first] = activeBranch(pane);
  return { ...chat, title: titleFromText(first ? first.content : IMPORTED), panes: [pane] };
}

/** Every message gets a new id, so that the same file can be imported twice. */
function readPane(stored: Fields, defaultModel: string): ChatPane {
  // Here the filter comes before the cut, so entries without a known role or an id don't use up
  // MAX_NODES.
  const found = Object.values(isRecord(stored.nodes) ? stored.nodes : {})
    .filter(isRecord)
    .filter((node) => roleOf(node) && textOf(node.id))
    .slice(0, MAX_NODES);
  // Filled before any node is built, because a parent may stand later in the file than its child.
  const ids = new Map(found.map((node) => [textOf(node.id), makeChatId()]));
  // Null for an id that wasn't taken over: a node whose parent is missing becomes a root.
  const newId = (old: unknown) => ids.get(textOf(old)) ?? null;
  const nodes: Record<string, ChatNode> = {};
  for (const node of found) {
    // Ids in `found` are all in the map, so the fallback serves the type checker. If two nodes
    // share an old id they share the new one, and the later replaces the earlier.
    const id = newId(node.id) ?? makeChatId();
    const model = textOf(node.model, MAX_MODEL);
    const personaName = textOf(node.personaName, MAX_PERSONA_NAME);
    nodes[id] = {
      id,
      parent: newId(node.parent),
      role: roleOf(node) ?? "user",
      content: textOf(node.content, MAX_CONTENT),
      createdAt: timeOf(node.createdAt),
      imported: true,
      ...(model && { model }),
      ...(personaName && { personaName }),
      ...(node.hidden ? { hidden: true } : {}),
    };
  }
  const pane = { ...newPane(textOf(stored.model, MAX_MODEL) || defaultModel), nodes };
  // A known leaf is translated. One that is named but wasn't taken over is replaced by the newest
  // end, and without a name the pane keeps no leaf.
  return { ...pane, leaf: newId(stored.leaf) ?? (textOf(stored.leaf) ? newestEnd(pane) : null) };
}

/** Stands in for an end that was left out: a pane without one shows nothing. */
function newestEnd(pane: ChatPane): string | null {
  const [first, ...others] = Object.values(pane.nodes);
  if (!first) return null;
  // On equal times the later entry wins, so a file whose nodes share one time still ends at its
  // last.
  const newest = others.reduce((one, other) => (other.createdAt >= one.createdAt ? other : one), first);
  return latestDescendant(pane, newest.id);
}
