/*
 * Lists the layers in reverse of the document's array, whose last layer is the topmost. A
 * virtualizer decides which rows exist, and each is placed by its offset inside a list as high as
 * all rows together. Rows get plain values instead of the layer, and their buttons work on the
 * newest layers of the session. When the last selected layer changes, the list scrolls to it.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import { memo, useEffect, useRef } from "react";
import { IconButton } from "../../../../app/controls/Button.tsx";
import { Icon, type IconName } from "../../../../app/icons/Icon.tsx";
import { useSelected } from "../../../../app/useSelected.ts";
import {
  changeLayers,
  indexLayers,
  labelOf,
  layerDepth,
  moveLayerInOrder,
} from "../../../../lib/design/layers/index.ts";
import type { LayerType } from "../../../../lib/design/records.ts";
import { useBoardSession } from "../SessionContext.ts";
import type { BoardSession } from "../session/boardSession.ts";
import "./layersList.css";

/**
 * In pixels. Rows aren't measured after drawing, so their real height must agree with this, or
 * they overlap or leave gaps.
 */
const ROW_HEIGHT = 28;

/**
 * The Record type demands an icon for every layer type, so a new type doesn't compile without one.
 */
export const LAYER_ICONS: Record<LayerType, IconName> = {
  rect: "square",
  ellipse: "circle",
  text: "text",
  image: "image",
  line: "line",
  frame: "frame",
};

/** All layers, the topmost first; only those in sight are drawn. */
export function LayersList() {
  const session = useBoardSession();
  const layers = useSelected(session.document, ({ history }) => history.present);
  const selected = useSelected(session.selection, ({ ids }) => ids);
  const scroller = useRef<HTMLDivElement>(null);
  const virtual = useVirtualizer({
    count: layers.length,
    estimateSize: () => ROW_HEIGHT,
    // Keyed by layer, not by position, so a row keeps its element when the order changes. Row 0 is
    // at(-1), the last in the array; the index serves only where no layer is found.
    getItemKey: (index) => layers.at(-1 - index)?.id ?? index,
    getScrollElement: () => scroller.current,
    overscan: 10,
  });
  // Built once per drawing and shared by the rows, which need it to find their depth.
  const byId = indexLayers(layers);
  const primary = selected.at(-1);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the user may scroll away from it
  useEffect(() => {
    // It is -1 when nothing is selected or the layer is gone, and the list then stays where it is.
    const index = layers.findIndex(({ id }) => id === primary);
    // Turns the array's index into the row: of 5 layers, the one at index 3 is in row 1.
    if (index >= 0) virtual.scrollToIndex(layers.length - 1 - index);
  }, [primary]);
  return (
    <section className="board-layers" aria-label="Layers">
      <h3>Layers</h3>
      {layers.length === 0 && <p className="suite-hint">Pick a tool and click the board.</p>}
      <div ref={scroller} className="board-layers-scroll">
        <ul style={{ height: virtual.getTotalSize() }}>
          {virtual.getVirtualItems().map(({ index, key, start }) => {
            // The same reversal as for the keys; a row beyond the layers gives undefined and draws
            // nothing.
            const layer = layers.at(-1 - index);
            return (
              layer && (
                <li
                  key={key}
                  aria-setsize={layers.length}
                  aria-posinset={index + 1}
                  style={{ transform: `translateY(${start}px)` }}
                >
                  <LayerRow
                    session={session}
                    id={layer.id}
                    type={layer.type}
                    label={labelOf(layer)}
                    depth={layerDepth(byId, layer)}
                    isHidden={layer.hidden === true}
                    isLocked={layer.locked === true}
                    isSelected={selected.includes(layer.id)}
                  />
                </li>
              )
            );
          })}
        </ul>
      </div>
    </section>
  );
}

/**
 * Apart from the session all are primitives, which memo compares by value: a changed layer object
 * with the same label, depth and flags doesn't draw its row again.
 */
interface LayerRowProps {
  session: BoardSession;
  id: string;
  type: LayerType;
  label: string;
  depth: number;
  isHidden: boolean;
  isLocked: boolean;
  isSelected: boolean;
}

/** Knows nothing of the layer's place, so that it rests while the layer is dragged. */
const LayerRow = memo((props: LayerRowProps) => {
  const { id, type, label, depth, isHidden, isLocked, isSelected } = props;
  const { document, selection } = props.session;
  // An absent field counts as false, so the first press sets it to true. The other layers stay the
  // same objects.
  const toggle = (field: "hidden" | "locked") =>
    document.commit(
      changeLayers(document.layers(), (layer) =>
        layer.id === id ? { ...layer, [field]: !layer[field] } : layer,
      ),
    );
  // A step of 1 is forward, towards the end of the array and so up in this list.
  const reorder = (step: 1 | -1) => document.commit(moveLayerInOrder(document.layers(), id, step));
  return (
    <div className={`board-layer ${isHidden ? "is-hidden" : ""}`}>
      <button
        type="button"
        aria-pressed={isSelected}
        style={{ paddingLeft: `calc(var(--sp-3) + ${depth * 12}px)` }}
        onClick={({ shiftKey }) => selection.press(id, shiftKey)}
      >
        <Icon name={LAYER_ICONS[type]} size={13} />
        <span>{label}</span>
      </button>
      <div className="board-layer-actions">
        <IconButton icon="arrow-up" size={13} label="Bring forward" onClick={() => reorder(1)} />
        <IconButton icon="arrow-down" size={13} label="Send backward" onClick={() => reorder(-1)} />
        <IconButton
          icon={isHidden ? "eye-off" : "eye"}
          size={13}
          label={isHidden ? "Show" : "Hide"}
          active={isHidden}
          onClick={() => toggle("hidden")}
        />
        <IconButton
          icon="lock"
          size={13}
          label={isLocked ? "Unlock" : "Lock"}
          active={isLocked}
          onClick={() => toggle("locked")}
        />
      </div>
    </div>
  );
});
