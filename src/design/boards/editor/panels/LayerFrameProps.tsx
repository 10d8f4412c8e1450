/*
 * Lets the user choose the frame a layer lies in and, when the layer is itself a frame, its
 * automatic layout and its role as component or instance. Nothing is stored here: values come from
 * the layer passed in, and changes leave through patch and detach, which the caller commits.
 * Clearing a setting is done by patching it to undefined.
 */
import { Button } from "../../../../app/controls/Button.tsx";
import { CheckField } from "../../../../app/controls/CheckField.tsx";
import { ChoiceField } from "../../../../app/controls/ChoiceField.tsx";
import { TextField } from "../../../../app/controls/TextField.tsx";
import {
  DEFAULT_LAYOUT,
  descendantIds,
  followedKeys,
  type LayerFields,
  type Layers,
  MAX_NAME,
} from "../../../../lib/design/layers/index.ts";
import type { BoardLayer, FrameLayout } from "../../../../lib/design/records.ts";
import { LayerNumber } from "./fields.tsx";

/**
 * Used by both components below; the whole list of layers is needed to find frames, descendants
 * and the component of an instance.
 */
interface LayerFramePropsProps {
  layer: BoardLayer;
  layers: Layers;
  /**
   * Changes the given fields of the shown layer and leaves its others.
   */
  patch(fields: LayerFields): void;
  detach(id: string): void;
}

/**
 * The empty string stands for no layout, since a choice needs a string as its value.
 */
const LAYOUTS = [
  ["", "Off"],
  ["row", "Row"],
  ["column", "Column"],
] as const;
const ALIGNS = [
  ["start", "Start"],
  ["center", "Centre"],
  ["end", "End"],
] as const;

/** The frame that the layer lies in, and what a frame does with its own layers. */
export function LayerFrameProps({ layer, layers, patch, detach }: LayerFramePropsProps) {
  const inside = descendantIds(layers, [layer.id]).add(layer.id);
  // A frame can't go into itself or into a frame within it, as the parents would then form a
  // circle. If A holds B and C stands apart, A is offered only C, while B is offered A and C.
  const frames = layers.filter(({ id, type }) => type === "frame" && !inside.has(id));
  const { layout } = layer;
  const disabled = followedKeys(layers, layer).has("layout");
  // The layout is patched as one object, so the parts that aren't changed must be copied along.
  // Setting the gap to 12 keeps direction, padding and alignment. The first choice of a direction
  // has no layout to build on and takes the rest from the defaults.
  const arrange = (fields: Partial<FrameLayout>) =>
    patch({ layout: { ...(layout ?? DEFAULT_LAYOUT), ...fields } });
  return (
    <>
      <ChoiceField
        label="In frame"
        choices={[
          ["", "None"],
          ...frames.map(({ id, name, component }) => [id, name || component || "Frame"] as const),
        ]}
        value={layer.parent ?? ""}
        placeholder="None"
        onChange={(parent) => patch({ parent: parent || undefined })}
      />
      {layer.type === "frame" && (
        <>
          <ChoiceField
            label="Auto layout"
            disabled={disabled}
            choices={LAYOUTS}
            value={layout?.dir ?? ""}
            onChange={(dir) =>
              dir ? arrange({ dir: dir as FrameLayout["dir"] }) : patch({ layout: undefined })
            }
          />
          {layout && (
            <>
              <div className="board-fields">
                <LayerNumber
                  label="Gap"
                  disabled={disabled}
                  min={0}
                  value={layout.gap}
                  onChange={(gap) => arrange({ gap })}
                />
                <LayerNumber
                  label="Padding"
                  disabled={disabled}
                  min={0}
                  value={layout.pad}
                  onChange={(pad) => arrange({ pad })}
                />
              </div>
              <ChoiceField
                label="Align"
                disabled={disabled}
                choices={ALIGNS}
                value={layout.align}
                onChange={(align) => arrange({ align: align as FrameLayout["align"] })}
              />
              <CheckField disabled={disabled} checked={layout.hug} onChange={(hug) => arrange({ hug })}>
                Size to content
              </CheckField>
            </>
          )}
          <ComponentRole layer={layer} layers={layers} patch={patch} detach={detach} />
        </>
      )}
    </>
  );
}

function ComponentRole({ layer, layers, patch, detach }: LayerFramePropsProps) {
  // Stays undefined for a frame that is no instance, and also when the component it names isn't
  // among the layers; the frame is then treated like an ordinary one.
  const master = layers.find(({ id }) => id === layer.instance_of);
  if (master)
    return (
      <div className="board-field-row">
        <span>Instance of {master.component || "a component"}</span>
        <Button onClick={() => detach(layer.id)}>Detach</Button>
      </div>
    );
  // An empty name still counts as a component. Testing for undefined keeps the field in place
  // while its text is deleted to type another.
  if (layer.component !== undefined)
    return (
      <TextField
        label="Component"
        maxLength={MAX_NAME}
        value={layer.component}
        onChange={({ target }) => patch({ component: target.value })}
        onBlur={({ target }) => {
          // Leaving the field blank, or with spaces only, ends the role as component, and the
          // button to make one comes back.
          if (!target.value.trim()) patch({ component: undefined });
        }}
      />
    );
  // An absent or empty layer name gives way to "Component", so the new component starts with a
  // name.
  return <Button onClick={() => patch({ component: layer.name || "Component" })}>Make component</Button>;
}
