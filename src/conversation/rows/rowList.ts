/**
 * Rows while they are being folded.
 *
 * A thread is drawn again at every frame of a running agent, and only what has a new row object is drawn
 * anew. So rows that were handed out are never changed: the first change after it works on a copy.
 */
import type { ThreadCard, ThreadRow } from "./types.ts";

export interface RowNode {
  row: ThreadRow;
  /** Somebody else holds `row`. */
  isShared: boolean;
  list: RowList;
  /** What lies in a sub-agent's row. */
  inner?: RowList;
}

export interface RowList {
  nodes: RowNode[];
  owner?: RowNode;
}

const copyOf = (card: ThreadCard): ThreadCard =>
  card.kind === "terminal" ? { ...card, chunks: [...card.chunks] } : { ...card };

/** The row as an object that may be changed. */
export function editRow(node: RowNode): ThreadRow {
  if (node.isShared) {
    const { card } = node.row;
    node.row = { ...node.row, ...(card && { card: copyOf(card) }) };
    node.isShared = false;
  }
  if (node.list.owner) editRow(node.list.owner);
  return node.row;
}

/** The row's card, if it is of that kind, to be changed. */
export function editCard<K extends ThreadCard["kind"]>(
  node: RowNode | undefined,
  kind: K,
): Extract<ThreadCard, { kind: K }> | undefined {
  if (node?.row.card?.kind !== kind) return undefined;
  return editRow(node).card as Extract<ThreadCard, { kind: K }>;
}

export function appendRow(list: RowList, row: ThreadRow): RowNode {
  const node: RowNode = { row, isShared: false, list };
  list.nodes.push(node);
  if (list.owner) editRow(list.owner);
  return node;
}

export function removeRow(node: RowNode): void {
  const { list } = node;
  list.nodes.splice(list.nodes.indexOf(node), 1);
  if (list.owner) editRow(list.owner);
}

/** Hands the rows out. */
export function shareRows(list: RowList): ThreadRow[] {
  return list.nodes.map((node) => {
    if (!node.isShared) {
      const { card } = node.row;
      if (card?.kind === "explore" && node.inner) card.children = shareRows(node.inner);
      node.isShared = true;
    }
    return node.row;
  });
}

/** Puts a changed row in the place of each. */
export function replaceRows(list: RowList, change: (rows: ThreadRow[]) => ThreadRow[]): void {
  const rows = change(shareRows(list));
  for (const [index, node] of list.nodes.entries()) node.row = rows[index] as ThreadRow;
}
