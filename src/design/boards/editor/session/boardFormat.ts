/*
 * Turns two states of a board into the change between them, and a change from elsewhere back into
 * a state. `diff` and `apply` are the two ends of that path; `pick` cuts a change down to wanted
 * parts, and `read` sends a whole board through `apply`, so that it meets the same checks as a
 * single edit. Incoming values count as unknown until checked.
 */
import { isColor } from "../../../../lib/color.ts";
import { applyLayerOps, type BoardOp, diffLayers } from "../../../../lib/design/boardOps.ts";
import { type Layers, MAX_TITLE } from "../../../../lib/design/layers/index.ts";
import type { Board } from "../../../../lib/design/records.ts";
import { LIVE_ROOM, type LiveFormat } from "../../../../lib/liveDocument.ts";
import { createMemberChanges } from "../../../../lib/memberChanges.ts";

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
 * `ops` is empty when only the title or background changed, and `doc` is left out when neither
 * did.
 */
export interface BoardChange {
  ops: BoardOp[];
  /** Only what has changed. */
  doc?: { title?: string; background?: string };
}

/** Ids have no spaces. */
const layerOf = (op: { layer?: { id?: unknown }; id?: unknown } | null): string =>
  String(op?.layer?.id ?? op?.id ?? " order");

const members = createMemberChanges("layer");

/** How the edits of a board go to others and come back; what comes may be anything. */
export const boardFormat: LiveFormat<BoardContent, BoardChange> = {
  // Null means that there is nothing to tell or store. A mere renaming gives empty `ops` and a
  // `doc` with just the title.
  diff(before, after) {
    const ops = members.mark(diffLayers(before.nodes, after.nodes), before.nodes);
    const doc = {
      ...(before.title !== after.title && { title: after.title }),
      ...(before.background !== after.background && { background: after.background }),
    };
    if (Object.keys(doc).length > 0) return { ops, doc };
    return ops.length > 0 ? { ops } : null;
  },
  apply(content, change) {
    const { ops, doc } = change as { ops?: unknown; doc?: { title?: unknown; background?: unknown } | null };
    // A title or background of the wrong kind leaves the current one in place, and a title that is
    // too long is cut, not refused.
    return {
      nodes: applyLayerOps(content.nodes, members.fill(ops, content.nodes), LIVE_ROOM),
      title: typeof doc?.title === "string" ? doc.title.slice(0, MAX_TITLE) : content.title,
      background: isColor(doc?.background) ? doc.background : content.background,
    };
  },
  pick(change, isWanted) {
    const { ops, doc } = change as { ops?: unknown; doc?: object | null };
    // Fields are asked for with a leading space, as " title", so they can't be mistaken for a
    // layer's id.
    return {
      ops: Array.isArray(ops) ? ops.flatMap((op) => members.pick(op, layerOf(op), isWanted)) : [],
      doc: Object.fromEntries(Object.entries(doc ?? {}).filter(([name]) => isWanted(` ${name}`))),
    };
  },
  write: (doc) => ({ doc }),
  read(message) {
    const { doc } = message as { doc?: { nodes?: unknown } | null };
    if (!Array.isArray(doc?.nodes)) return null;
    const ops = doc.nodes.map((layer) => ({ op: "layer", layer }));
    // The title and background given here remain only where the message has no usable ones.
    return boardFormat.apply({ nodes: [], title: "", background: "#FFFFFF" }, { ops, doc });
  },
};
