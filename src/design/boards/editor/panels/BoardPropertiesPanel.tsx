/*
 * Shows the fields of the layer that was selected last, or the board's size and background when
 * there is none. Values are read from the document's present layers, and each edit goes back as a
 * whole new list of layers through the document's commit. Fields that an instance takes from its
 * component are disabled. What concerns frames and components is left to LayerFrameProps, which
 * gets the same patch function.
 */
import { useEffect, useRef } from "react";
import { Button } from "../../../../app/controls/Button.tsx";
import { ChoiceField } from "../../../../app/controls/ChoiceField.tsx";
import { TextArea, TextField } from "../../../../app/controls/TextField.tsx";
import { useSelected } from "../../../../app/useSelected.ts";
import {
  changeLayers,
  detachInstance,
  duplicateLayer,
  followedKeys,
  type LayerFields,
  MAX_NAME,
  MAX_TEXT,
  withFields,
} from "../../../../lib/design/layers/index.ts";
import type { BoardLayer } from "../../../../lib/design/records.ts";
import { withKeyNames } from "../../../../lib/keyNames.ts";
import { DEFAULT_FONT_SIZE, usualStrokeWidth } from "../../export/svg.ts";
import { useBoardSession } from "../SessionContext.ts";
import { ColorField, ColorPicker, LayerNumber, leaveByKey } from "./fields.tsx";
import { LayerFrameProps } from "./LayerFrameProps.tsx";
import "./propertiesPanel.css";

/** What can be said of the selected layer, or of the board. */
export function BoardPropertiesPanel() {
  const { document, selection } = useBoardSession();
  const ids = useSelected(selection, (state) => state.ids);
  const layers = useSelected(document, ({ history }) => history.present);
  // With several layers selected, the fields belong to the last id alone, and so do edits,
  // Duplicate and Delete. An empty selection gives undefined here, which matches no layer and
  // leads to the board's own properties. The key on LayerProperties makes React build the fields
  // anew for another layer, so no state of a field passes from one layer to the next.
  const layer = layers.find(({ id }) => id === ids.at(-1));
  return (
    <section className="board-props" aria-label="Properties">
      {ids.length > 1 && (
        <p className="suite-hint">
          {withKeyNames(`${ids.length} layers selected · ⌘G group · ⇧⌘G ungroup · arrows move them together`)}
        </p>
      )}
      {layer ? <LayerProperties key={layer.id} layer={layer} /> : <BoardProperties />}
    </section>
  );
}

function BoardProperties() {
  const { document, record } = useBoardSession();
  // The size comes from the record and is only shown; the background belongs to the document and
  // can be changed.
  const { width, height } = useSelected(record, (state) => state);
  const background = useSelected(document, (state) => state.background);
  return (
    <>
      <h3>Board</h3>
      <p className="suite-hint">
        {width} × {height}
      </p>
      <div className="board-field-row">
        <span>Background</span>
        <ColorPicker
          label="Background"
          value={background}
          otherwise="#FFFFFF"
          onChange={document.setBackground}
        />
      </div>
      <p className="suite-hint">
        {withKeyNames("Drag empty space to pan, ⌘-scroll to zoom. ⌘D duplicates, arrows nudge.")}
      </p>
    </>
  );
}

/**
 * Matches what is taken out of a typed font name: everything but letters and digits of any script,
 * the underscore, space, full stop, comma, apostrophe and hyphen. Typing Inter"; x leaves Inter x.
 * The comma stays, so a list of families can be entered.
 */
const NOT_IN_FONTS = /[^\p{L}\p{N}_ .,'-]/gu;
/**
 * The weights are strings, as the choice field's values are; "as const" keeps each entry a pair of
 * value and label instead of a plain array.
 */
const WEIGHTS = ["400", "500", "600", "700", "800"].map((weight) => [weight, weight] as const);
const ALIGNS = [
  ["left", "Left"],
  ["center", "Centre"],
  ["right", "Right"],
] as const;

/**
 * The groups of fields depend on the type: text has font fields and a colour, images have neither
 * fill nor stroke, lines have a stroke but no fill, and neither lines nor ellipses have a corner
 * radius.
 */
function LayerProperties({ layer }: { layer: BoardLayer }) {
  const { document, selection } = useBoardSession();
  const { id, type } = layer;
  const isText = type === "text";
  const textField = useRef<HTMLTextAreaElement>(null);
  // The selection names the layer whose text is to be typed. Only a boolean is taken from it, so a
  // request for another layer doesn't draw these fields again.
  const isTyping = useSelected(selection, ({ typing }) => typing === id);
  useEffect(() => {
    if (!isTyping) return;
    textField.current?.focus();
    textField.current?.select();
    // The request is used up once the field has the focus. If it stayed, selecting this layer
    // again later would build the fields anew and take the focus once more. Clearing it runs the
    // effect again, which then returns at the first line.
    selection.type(null);
  }, [isTyping, selection]);
  // Names of the fields whose values come from the component. Name and text stay editable whatever
  // the set holds.
  const followed = followedKeys(document.layers(), layer);
  // Layers are read when the edit happens, not when the panel was drawn, so the edit builds on the
  // newest list. Only the layer with this id is replaced; the others are passed on as the same
  // objects. The second argument joins the id and the names of the changed fields: two keystrokes
  // in X of layer "a" both give "a x", while a change of Y gives "a y" and is a step of its own.
  const patch = (fields: LayerFields) =>
    document.commit(
      changeLayers(document.layers(), (other) => (other.id === id ? withFields(other, fields) : other)),
      // Typing in one field is one step back.
      `${id} ${Object.keys(fields)}`,
    );
  return (
    <>
      <TextField
        label="Name"
        maxLength={MAX_NAME}
        value={layer.name ?? ""}
        onChange={({ target }) => patch({ name: target.value })}
        onKeyDown={leaveByKey}
      />
      {followed.size > 0 && (
        <p className="suite-hint">Fields that are off follow the component. Change them there.</p>
      )}
      <div className="board-fields">
        <LayerNumber label="X" disabled={followed.has("x")} value={layer.x} onChange={(x) => patch({ x })} />
        <LayerNumber label="Y" disabled={followed.has("y")} value={layer.y} onChange={(y) => patch({ y })} />
        <LayerNumber
          label="Width"
          disabled={followed.has("w")}
          value={layer.w}
          onChange={(w) => patch({ w })}
        />
        <LayerNumber
          label="Height"
          disabled={followed.has("h")}
          value={layer.h}
          onChange={(h) => patch({ h })}
        />
        <LayerNumber
          label="Rotation"
          disabled={followed.has("rotation")}
          value={layer.rotation}
          onChange={(rotation) => patch({ rotation })}
        />
        <LayerNumber
          label="Opacity"
          disabled={followed.has("opacity")}
          value={layer.opacity}
          otherwise={1}
          step={0.1}
          onChange={(opacity) => patch({ opacity })}
        />
      </div>
      {isText && (
        <>
          <TextArea
            ref={textField}
            label="Text"
            rows={4}
            maxLength={MAX_TEXT}
            value={layer.text ?? ""}
            onChange={({ target }) => patch({ text: target.value })}
            onKeyDown={leaveByKey}
          />
          <TextField
            label="Font"
            disabled={followed.has("font_family")}
            maxLength={60}
            value={layer.font_family ?? "Inter"}
            onChange={({ target }) => patch({ font_family: target.value.replace(NOT_IN_FONTS, "") })}
            onKeyDown={leaveByKey}
          />
          <div className="board-fields">
            <LayerNumber
              label="Size"
              disabled={followed.has("font_size")}
              value={layer.font_size}
              otherwise={DEFAULT_FONT_SIZE}
              onChange={(font_size) => patch({ font_size })}
            />
            <ChoiceField
              label="Weight"
              disabled={followed.has("font_weight")}
              choices={WEIGHTS}
              value={layer.font_weight ?? "400"}
              onChange={(font_weight) => patch({ font_weight })}
            />
          </div>
          <ChoiceField
            label="Align"
            disabled={followed.has("align")}
            choices={ALIGNS}
            value={layer.align ?? "left"}
            onChange={(align) => patch({ align: align as "left" | "center" | "right" })}
          />
          <ColorField
            label="Colour"
            disabled={followed.has("fill")}
            value={layer.fill}
            onChange={(fill) => patch({ fill })}
          />
        </>
      )}
      {!isText && type !== "image" && (
        <>
          {type !== "line" && (
            <ColorField
              label="Fill"
              disabled={followed.has("fill")}
              value={layer.fill}
              onChange={(fill) => patch({ fill })}
            />
          )}
          <ColorField
            label="Stroke"
            disabled={followed.has("stroke")}
            value={layer.stroke}
            onChange={(stroke) => patch({ stroke })}
          />
          <div className="board-fields">
            <LayerNumber
              label="Stroke width"
              disabled={followed.has("stroke_width")}
              value={layer.stroke_width}
              otherwise={usualStrokeWidth(layer)}
              onChange={(stroke_width) => patch({ stroke_width })}
            />
            {type !== "ellipse" && type !== "line" && (
              <LayerNumber
                label="Corner radius"
                disabled={followed.has("radius")}
                value={layer.radius}
                onChange={(radius) => patch({ radius })}
              />
            )}
          </div>
        </>
      )}
      <LayerFrameProps
        layer={layer}
        layers={document.layers()}
        patch={patch}
        detach={(detached) => document.commit(detachInstance(document.layers(), detached))}
      />
      <div className="board-props-actions">
        <Button icon="copy" onClick={() => document.commit(duplicateLayer(document.layers(), id))}>
          Duplicate
        </Button>
        <Button
          icon="trash"
          variant="danger"
          onClick={() => {
            // Filters the newest layers by id, so other selected layers stay on the board.
            document.commit(document.layers().filter((other) => other.id !== id));
            // Clears the whole selection, which would otherwise still hold the id of the deleted
            // layer.
            selection.clear();
          }}
        >
          Delete
        </Button>
      </div>
    </>
  );
}
