/*
 * Draws the row of tools under the toolbar and passes each click on to the store in the session
 * that it concerns: selection, comments, document or viewport. The bar holds no state of its own,
 * so a tool chosen elsewhere, say by its key, is marked here as well. Inserting a component is the
 * one action worked out here, from the visible part of the board to the selected copy.
 */
import { Button, IconButton } from "../../../../app/controls/Button.tsx";
import { Dropdown } from "../../../../app/controls/Dropdown.tsx";
import { toOptions } from "../../../../app/controls/options.ts";
import type { IconName } from "../../../../app/icons/Icon.tsx";
import { useSelected } from "../../../../app/useSelected.ts";
import { instantiateComponent } from "../../../../lib/design/layers/index.ts";
import { withKeyNames } from "../../../../lib/keyNames.ts";
import { LAYER_ICONS } from "../panels/LayersList.tsx";
import { useBoardSession } from "../SessionContext.ts";
import { BOARD_TOOLS } from "../session/keyboard.ts";
import type { BoardTool } from "../session/selection.ts";
import { AskDesigner } from "./AskDesigner.tsx";
import { ImageButton } from "./ImageButton.tsx";
import "./boardBars.css";

/**
 * Selecting draws no layer, so it has an icon of its own; the other tools share theirs with the
 * list of layers.
 */
const iconOf = (tool: BoardTool): IconName => (tool === "select" ? "cursor" : LAYER_ICONS[tool]);

/** What draws, goes back and looks closer. */
export function ToolsBar() {
  const { selection, comments } = useBoardSession();
  const tool = useSelected(selection, (state) => state.tool);
  // Placing a comment is kept with the comments and isn't one of the board tools, hence a pressed
  // state apart from theirs.
  const isPlacing = useSelected(comments, (state) => state.isPlacing);
  return (
    <div className="board-bar" role="toolbar" aria-label="Tools">
      <div className="board-tools">
        {BOARD_TOOLS.map(([id, label, key]) => (
          <IconButton
            key={id}
            icon={iconOf(id)}
            label={label}
            tip={`${label} (${key.toUpperCase()})`}
            active={tool === id}
            aria-pressed={tool === id}
            onClick={() => selection.use(id)}
          />
        ))}
        <ImageButton />
        <ComponentsMenu />
      </div>
      <UndoButtons />
      <ZoomButtons />
      <Button
        variant="quiet"
        icon="message-square"
        aria-pressed={isPlacing}
        data-tip="Click the board or a layer to comment on it"
        onClick={comments.togglePlacing}
      >
        {isPlacing ? "Click to place…" : "Comment"}
      </Button>
      <AskDesigner />
    </div>
  );
}

/**
 * Offers the layers that carry a component name and inserts a copy of the chosen one. On a board
 * without such layers the menu isn't drawn at all.
 */
function ComponentsMenu() {
  const { document, selection, viewport } = useBoardSession();
  const masters = useSelected(document, ({ history }) => history.present).filter(
    ({ component }) => component,
  );
  if (masters.length === 0) return null;
  const insert = (masterId: string) => {
    const { x, y, zoom, width, height } = viewport.get();
    // A third of the way into what is visible, in board units. The window's size is divided by the
    // zoom first: with x 100, width 1200 and zoom 2, the copy lands at 100 + 600 / 3 = 300.
    const place = [Math.round(x + width / zoom / 3), Math.round(y + height / zoom / 3)] as const;
    const { nodes, id } = instantiateComponent(document.layers(), masterId, ...place);
    // Without an id there is no copy to add, and if the document refuses the change the selection
    // stays as it was.
    if (id && document.commit(nodes)) selection.set([id]);
  };
  return (
    <Dropdown
      value=""
      label="Insert a component"
      placeholder="Components…"
      groups={toOptions(masters.map(({ id, component = "" }) => [id, component]))}
      onChange={insert}
    />
  );
}

function UndoButtons() {
  const { document } = useBoardSession();
  // The history has a past and a future around the present state; each button is enabled only
  // while its side holds something.
  const canUndo = useSelected(document, ({ history }) => history.past.length > 0);
  const canRedo = useSelected(document, ({ history }) => history.future.length > 0);
  return (
    <div className="board-tools">
      <IconButton
        icon="undo"
        label="Undo"
        tip={withKeyNames("Undo (⌘Z)")}
        disabled={!canUndo}
        onClick={document.undo}
      />
      <IconButton
        icon="redo"
        label="Redo"
        tip={withKeyNames("Redo (⇧⌘Z)")}
        disabled={!canRedo}
        onClick={document.redo}
      />
    </div>
  );
}

/**
 * Zooming out uses the inverse, so one step in and one step out cancel each other: 1 becomes 1.2
 * and then 1 again.
 */
const ZOOM_STEP = 1.2;

function ZoomButtons() {
  const { viewport, fit } = useBoardSession();
  // Rounded for display only: a zoom of 0.8333 reads 83%, while the steps go on from the exact
  // value.
  const percent = useSelected(viewport, ({ zoom }) => Math.round(zoom * 100));
  return (
    <div className="board-tools">
      <IconButton icon="minus" label="Zoom out" onClick={() => viewport.scale(1 / ZOOM_STEP)} />
      <Button variant="quiet" className="board-zoom" data-tip="Show the whole board" onClick={fit}>
        {percent}%
      </Button>
      <IconButton icon="plus" label="Zoom in" onClick={() => viewport.scale(ZOOM_STEP)} />
    </div>
  );
}
