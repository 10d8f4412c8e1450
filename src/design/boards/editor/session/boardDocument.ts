import { createState } from "../../../../lib/createState.ts";
import {
  createHistory,
  type LayerHistory,
  type Layers,
  MAX_LAYERS,
  mapHistory,
  normalizeLayers,
  pushHistory,
  redoHistory,
  undoHistory,
} from "../../../../lib/design/layers/index.ts";
import { sameValue } from "../../../../lib/sameValue.ts";
import { type BoardContent, boardFormat } from "./boardFormat.ts";

/** Typing in a field is one step back, as long as it goes on. */
const SAME_EDIT_MS = 1000;

interface BoardDocumentOptions {
  start: BoardContent;
  /** The user changed something, or ended a gesture. */
  onEdit(content: BoardContent): void;
  onRefuse(reason: string): void;
}

/**
 * The board as the user sees it, with the way back. All edits go through here, so that each leaves the layers in
 * order, can be undone and is told to others; a drag shows many states and is one edit in the end.
 */
export function createBoardDocument({ start, onEdit, onRefuse }: BoardDocumentOptions) {
  const { nodes, ...head } = start;
  const state = createState<{ history: LayerHistory; title: string; background: string }>({
    history: createHistory(nodes),
    ...head,
  });
  /** The layers when the gesture under way began. */
  let dragged: Layers | null = null;
  let lastEdit = { key: "", at: 0 };

  const content = (): BoardContent => {
    const { history, title, background } = state.get();
    return { nodes: history.present, title, background };
  };
  const change = (next: Parameters<typeof state.set>[0]) => {
    state.set(next);
    onEdit(content());
  };
  /** Shows the layers as the present without a step back. */
  const replace = (present: Layers) => change(({ history }) => ({ history: { ...history, present } }));

  return {
    subscribe: state.subscribe,
    get: state.get,
    content,
    layers: (): Layers => state.get().history.present,
    /** Edits with the same key that follow at once are one step back. Answers whether the layers were taken. */
    commit(layers: Layers, key = ""): boolean {
      const { present, past } = state.get().history;
      if (layers.length > MAX_LAYERS && layers.length > present.length) {
        onRefuse(`A board holds at most ${MAX_LAYERS} layers. Delete some first.`);
        return false;
      }
      const next = normalizeLayers(layers);
      // Of an instance, most follows its master whatever one does.
      if (sameValue(next, present)) return true;
      const now = Date.now();
      const isSame =
        key !== "" && key === lastEdit.key && now - lastEdit.at < SAME_EDIT_MS && past.length > 0;
      lastEdit = { key, at: now };
      if (isSame) replace(next);
      else change(({ history }) => ({ history: pushHistory(history, next) }));
      return true;
    },
    rename: (title: string) => change({ title }),
    setBackground: (background: string) => change({ background }),
    undo() {
      lastEdit.key = "";
      change(({ history }) => ({ history: undoHistory(history) }));
    },
    redo() {
      lastEdit.key = "";
      change(({ history }) => ({ history: redoHistory(history) }));
    },

    startDrag() {
      dragged = state.get().history.present;
    },
    drag(move: (start: Layers) => Layers) {
      if (dragged) replace(normalizeLayers(move(dragged)));
    },
    endDrag() {
      if (!dragged) return;
      const before = dragged;
      dragged = null;
      lastEdit.key = "";
      change(({ history }) => {
        const { present } = history;
        return {
          history: sameValue(before, present)
            ? history
            : pushHistory({ ...history, present: before }, present),
        };
      });
    },

    /** For own changes that another board lacks. */
    apply(own: object) {
      const { nodes: present, title, background } = boardFormat.apply(content(), own);
      change(({ history }) => ({ history: pushHistory(history, present), title, background }));
    },
    /** Others changed the board. What they did is in every state that the user can go back to. */
    receive({ nodes: present, title, background }: BoardContent, received: object) {
      const apply = (layers: Layers) =>
        boardFormat.apply({ nodes: layers, title, background }, received).nodes;
      state.set(({ history }) => {
        // A drag that has moved nothing yet still has to be recognised as such.
        if (dragged) dragged = dragged === history.present ? present : apply(dragged);
        return { history: { ...mapHistory(history, apply), present }, title, background };
      });
    },
    /** The board is another one now: there is no way back behind that. */
    restart() {
      dragged = null;
      state.set(({ history }) => ({ history: createHistory(history.present) }));
    },
  };
}

export type BoardDocument = ReturnType<typeof createBoardDocument>;
