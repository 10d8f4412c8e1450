import { useEffect, useRef } from "react";
import { Button } from "../../../../app/controls/Button.tsx";
import { ChoiceField } from "../../../../app/controls/ChoiceField.tsx";
import { TextArea, TextField } from "../../../../app/controls/TextField.tsx";
import { useSelected } from "../../../../app/useSelected.ts";
import {
  changeLayers,
  detachInstance,
  duplicateLayer,
  type LayerFields,
  MAX_NAME,
  MAX_TEXT,
  withFields,
} from "../../../../lib/design/layers/index.ts";
import type { BoardLayer } from "../../../../lib/design/records.ts";
import { withKeyNames } from "../../../../lib/keyNames.ts";
import { DEFAULT_FONT_SIZE, usualStrokeWidth } from "../../export/svg.ts";
import { useBoardSession } from "../SessionContext.ts";
import { ColorField, ColorPicker, leaveByKey, NumberField } from "./fields.tsx";
import { LayerFrameProps } from "./LayerFrameProps.tsx";
import "./propertiesPanel.css";

/** What can be said of the selected layer, or of the board. */
export function BoardPropertiesPanel() {
  const { document, selection } = useBoardSession();
  const ids = useSelected(selection, (state) => state.ids);
  const layers = useSelected(document, ({ history }) => history.present);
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

const NOT_IN_FONTS = /[^\p{L}\p{N}_ .,'-]/gu;
const WEIGHTS = ["400", "500", "600", "700", "800"].map((weight) => [weight, weight] as const);
const ALIGNS = [
  ["left", "Left"],
  ["center", "Centre"],
  ["right", "Right"],
] as const;

function LayerProperties({ layer }: { layer: BoardLayer }) {
  const { document, selection } = useBoardSession();
  const { id, type } = layer;
  const isText = type === "text";
  const textField = useRef<HTMLTextAreaElement>(null);
  const isTyping = useSelected(selection, ({ typing }) => typing === id);
  useEffect(() => {
    if (!isTyping) return;
    textField.current?.focus();
    textField.current?.select();
    selection.type(null);
  }, [isTyping, selection]);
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
      <div className="board-fields">
        <NumberField label="X" value={layer.x} onChange={(x) => patch({ x })} />
        <NumberField label="Y" value={layer.y} onChange={(y) => patch({ y })} />
        <NumberField label="Width" value={layer.w} onChange={(w) => patch({ w })} />
        <NumberField label="Height" value={layer.h} onChange={(h) => patch({ h })} />
        <NumberField label="Rotation" value={layer.rotation} onChange={(rotation) => patch({ rotation })} />
        <NumberField
          label="Opacity"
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
            maxLength={60}
            value={layer.font_family ?? "Inter"}
            onChange={({ target }) => patch({ font_family: target.value.replace(NOT_IN_FONTS, "") })}
            onKeyDown={leaveByKey}
          />
          <div className="board-fields">
            <NumberField
              label="Size"
              value={layer.font_size}
              otherwise={DEFAULT_FONT_SIZE}
              onChange={(font_size) => patch({ font_size })}
            />
            <ChoiceField
              label="Weight"
              choices={WEIGHTS}
              value={layer.font_weight ?? "400"}
              onChange={(font_weight) => patch({ font_weight })}
            />
          </div>
          <ChoiceField
            label="Align"
            choices={ALIGNS}
            value={layer.align ?? "left"}
            onChange={(align) => patch({ align: align as "left" | "center" | "right" })}
          />
          <ColorField label="Colour" value={layer.fill} onChange={(fill) => patch({ fill })} />
        </>
      )}
      {!isText && type !== "image" && (
        <>
          {type !== "line" && (
            <ColorField label="Fill" value={layer.fill} onChange={(fill) => patch({ fill })} />
          )}
          <ColorField label="Stroke" value={layer.stroke} onChange={(stroke) => patch({ stroke })} />
          <div className="board-fields">
            <NumberField
              label="Stroke width"
              value={layer.stroke_width}
              otherwise={usualStrokeWidth(layer)}
              onChange={(stroke_width) => patch({ stroke_width })}
            />
            {type !== "ellipse" && type !== "line" && (
              <NumberField
                label="Corner radius"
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
            document.commit(document.layers().filter((other) => other.id !== id));
            selection.clear();
          }}
        >
          Delete
        </Button>
      </div>
    </>
  );
}
