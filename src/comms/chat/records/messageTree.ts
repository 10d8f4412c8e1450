/**
 * The messages of a pane form a tree, so that an edited or repeated message stands beside its earlier
 * versions. No operation changes its input; one on an unknown message answers the pane as it was.
 */
import { type ChatNode, type ChatPane, makeChatId } from "./chatRecord.ts";

type Nodes = ChatPane["nodes"];

/** Every row of a pane asks for its versions, on every piece of a streamed answer. */
const indexes = new WeakMap<Nodes, Map<string | null, ChatNode[]>>();

function childIndex(nodes: Nodes): Map<string | null, ChatNode[]> {
  const known = indexes.get(nodes);
  if (known) return known;
  const index = Map.groupBy(Object.values(nodes).sort(byAge), ({ parent }) => parent);
  indexes.set(nodes, index);
  return index;
}

const byAge = (a: ChatNode, b: ChatNode) => a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1);

/** What the pane shows and models see, from the first message to the last. */
export function activeBranch({ nodes, leaf }: ChatPane): ChatNode[] {
  const branch = new Set<ChatNode>();
  let node = leaf === null ? undefined : nodes[leaf];
  while (node && !branch.has(node)) {
    branch.add(node);
    node = node.parent === null ? undefined : nodes[node.parent];
  }
  return [...branch].reverse();
}

/** Oldest first; null asks for the first messages. */
const childNodes = ({ nodes }: ChatPane, parent: string | null): readonly ChatNode[] =>
  childIndex(nodes).get(parent) ?? [];

/** The messages between which a reader switches at this place, oldest first. */
export function siblingVersions(pane: ChatPane, id: string): ChatNode[] {
  const node = pane.nodes[id];
  if (!node) return [];
  return childNodes(pane, node.parent).filter(
    ({ role, persona }) => role === node.role && (persona ?? null) === (node.persona ?? null),
  );
}

/** The end of the newest continuation. */
export function latestDescendant(pane: ChatPane, id: string): string {
  const seen = new Set<string>();
  let last = id;
  while (!seen.has(last)) {
    seen.add(last);
    last = childNodes(pane, last).at(-1)?.id ?? last;
  }
  return last;
}

export function switchVersion(pane: ChatPane, id: string, step: -1 | 1): ChatPane {
  const versions = siblingVersions(pane, id);
  const place = versions.findIndex((version) => version.id === id);
  const next = place < 0 ? undefined : versions[place + step];
  return next ? { ...pane, leaf: latestDescendant(pane, next.id) } : pane;
}

export type NewChatNode = Omit<ChatNode, "id" | "parent" | "createdAt"> &
  Partial<Pick<ChatNode, "id" | "parent" | "createdAt">>;

/** Without a parent it follows the branch that is shown. */
export function appendChatNode(pane: ChatPane, fields: NewChatNode): [pane: ChatPane, id: string] {
  const id = fields.id ?? makeChatId();
  const node = {
    ...fields,
    id,
    parent: fields.parent ?? pane.leaf,
    createdAt: fields.createdAt ?? Date.now(),
  };
  return [{ ...pane, nodes: { ...pane.nodes, [id]: node }, leaf: id }, id];
}

/** Goes back to what an answer answered. */
export function rewindToParent(pane: ChatPane, id: string): ChatPane {
  const node = pane.nodes[id];
  return node?.role === "assistant" ? { ...pane, leaf: node.parent } : pane;
}

export function patchChatNode(pane: ChatPane, id: string, fields: Partial<ChatNode>): ChatPane {
  const node = pane.nodes[id];
  return node ? { ...pane, nodes: { ...pane.nodes, [id]: { ...node, ...fields } } } : pane;
}

/** Removes the message with everything that follows it; its newest sibling takes its place on the branch. */
export function removeChatNode(pane: ChatPane, id: string): ChatPane {
  const node = pane.nodes[id];
  if (!node) return pane;
  const removed = new Set([id]);
  // A set hands out what is added on the way.
  for (const parent of removed) for (const child of childNodes(pane, parent)) removed.add(child.id);
  const rest = {
    ...pane,
    nodes: Object.fromEntries(Object.entries(pane.nodes).filter(([key]) => !removed.has(key))),
  };
  if (!activeBranch(pane).some((shown) => removed.has(shown.id))) return rest;
  const sibling = childNodes(rest, node.parent).at(-1);
  return { ...rest, leaf: sibling ? latestDescendant(rest, sibling.id) : node.parent };
}

/** Takes back `removeChatNode`, which made `after` of `before`. What came since stays. */
export function restoreChatNodes(pane: ChatPane, before: ChatPane, after: ChatPane): ChatPane {
  return {
    ...pane,
    nodes: { ...before.nodes, ...pane.nodes },
    leaf: pane.leaf === after.leaf ? before.leaf : pane.leaf,
  };
}
