import { changedMembers, takeMembers } from "../../../../lib/changedMembers.ts";
import { isColor } from "../../../../lib/color.ts";
import { applyLayerOps, type BoardOp, diffLayers } from "../../../../lib/design/boardOps.ts";
import { type Layers, MAX_TITLE } from "../../../../lib/design/layers/index.ts";
import type { Board, BoardLayer } from "../../../../lib/design/records.ts";
import { isRecord } from "../../../../lib/isRecord.ts";
import { LIVE_ROOM, type LiveFormat } from "../../../../lib/liveDocument.ts";

/** What is edited of a board. */
export interface BoardContent {
  readonly nodes: Layers;
  readonly title: string;
  readonly background: string;
}

export const contentOf = ({ nodes, title, background }: Board): BoardContent => ({
  nodes,
  title,
  background,
});

/**
 * `changed`: of a layer that was there before, only these members count. Somebody else may be changing the others.
 * Earlier versions of the application take the whole layer.
 */
type LiveOp = BoardOp & { changed?: readonly string[] };

export interface BoardChange {
  ops: LiveOp[];
  /** Only what has changed. */
  doc?: { title?: string; background?: string };
}

/** Ids have no spaces. */
const layerOf = (op: { layer?: { id?: unknown }; id?: unknown } | null): string =>
  String(op?.layer?.id ?? op?.id ?? " order");

function diffMembers(before: Layers, after: Layers): LiveOp[] {
  const ops = diffLayers(before, after);
  const old = new Map(ops.length > 0 ? before.map((layer) => [layer.id, layer]) : []);
  return ops.map((op) => {
    const layer = op.op === "layer" ? old.get(op.layer.id) : undefined;
    return op.op === "layer" && layer ? { ...op, changed: changedMembers(layer, op.layer) } : op;
  });
}

/** The operations with the layers that come of them. */
function joinMembers(layers: Layers, ops: unknown): unknown {
  if (!Array.isArray(ops)) return ops;
  const known = new Map<unknown, BoardLayer>(layers.map((layer) => [layer.id, layer]));
  return ops.map((op) => {
    if (!isRecord(op) || !isRecord(op.layer) || !Array.isArray(op.changed)) return op;
    const layer = known.get(op.layer.id);
    return layer ? { op: "layer", layer: takeMembers(layer, op.layer, op.changed) } : op;
  });
}

/** Each member of a layer is a part of its own; the layer itself comes from whoever changed it last. */
function pickMembers(op: unknown, isWanted: (key: string) => boolean): unknown[] {
  const id = layerOf(op as Parameters<typeof layerOf>[0]);
  const isLayerWanted = isWanted(id);
  if (!isRecord(op) || !isRecord(op.layer)) return isLayerWanted ? [op] : [];
  const members = Array.isArray(op.changed) ? op.changed : changedMembers({ id }, op.layer);
  const changed = members.filter((name) => isWanted(`${id} ${name}`));
  if (changed.length === members.length) return [op];
  return changed.length > 0 ? [{ ...op, changed }] : [];
}

/** How the edits of a board go to others and come back; what comes may be anything. */
export const boardFormat: LiveFormat<BoardContent, BoardChange> = {
  diff(before, after) {
    const ops = diffMembers(before.nodes, after.nodes);
    const doc = {
      ...(before.title !== after.title && { title: after.title }),
      ...(before.background !== after.background && { background: after.background }),
    };
    if (Object.keys(doc).length > 0) return { ops, doc };
    return ops.length > 0 ? { ops } : null;
  },
  apply(content, change) {
    const { ops, doc } = change as { ops?: unknown; doc?: { title?: unknown; background?: unknown } | null };
    return {
      nodes: applyLayerOps(content.nodes, joinMembers(content.nodes, ops), LIVE_ROOM),
      title: typeof doc?.title === "string" ? doc.title.slice(0, MAX_TITLE) : content.title,
      background: isColor(doc?.background) ? doc.background : content.background,
    };
  },
  pick(change, isWanted) {
    const { ops, doc } = change as { ops?: unknown; doc?: object | null };
    return {
      ops: Array.isArray(ops) ? ops.flatMap((op) => pickMembers(op, isWanted)) : [],
      doc: Object.fromEntries(Object.entries(doc ?? {}).filter(([name]) => isWanted(` ${name}`))),
    };
  },
  write: (doc) => ({ doc }),
  read(message) {
    const { doc } = message as { doc?: { nodes?: unknown } | null };
    if (!Array.isArray(doc?.nodes)) return null;
    const ops = doc.nodes.map((layer) => ({ op: "layer", layer }));
    return boardFormat.apply({ nodes: [], title: "", background: "#FFFFFF" }, { ops, doc });
  },
};
