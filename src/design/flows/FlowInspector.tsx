/*
 * Edits the node selected on the canvas, in a drawer that closes by clearing the selection. The
 * node's type decides which fields appear: inputs get a form label, image inputs a picker, and
 * types found in the catalog their model, shape and parameters. Edits go straight to
 * `session.graph`, and the changed node comes back through the session's state.
 */
import { Button } from "../../app/controls/Button.tsx";
import { ChoiceField } from "../../app/controls/ChoiceField.tsx";
import { TextArea, TextField } from "../../app/controls/TextField.tsx";
import { SuiteDrawer } from "../../app/suite/SuiteDrawer.tsx";
import { useSelected } from "../../app/useSelected.ts";
import { FLOW_INPUT_TYPES } from "../../lib/design/flowGraph/graph.ts";
import type { FlowNode, StudioCatalog } from "../../lib/design/records.ts";
import { ToolParamsFields } from "../studio/ToolParamsFields.tsx";
import { ASPECT_LABELS, defaultToolParams, TOOL_PROMPT_HINTS, toolOptions } from "../studio/tools.ts";
import { ImageField } from "./ImageField.tsx";
import type { FlowSession } from "./session/flowSession.ts";

interface FlowInspectorProps {
  session: FlowSession;
  catalog: StudioCatalog;
  labelOf(node: FlowNode): string;
}

/** What the selected node is told. */
export function FlowInspector({ session, catalog, labelOf }: FlowInspectorProps) {
  // A selected id whose node is no longer in the graph finds nothing, and the drawer disappears.
  const node = useSelected(session, ({ flow, selected }) =>
    flow.graph.nodes.find(({ id }) => id === selected),
  );
  // Comments need the id of a stored flow, so the button for them waits until there is one.
  // Pinning also opens the comments panel.
  const isSaved = useSelected(session, ({ flow }) => Boolean(flow.id));
  if (!node) return null;
  const { id, type, data } = node;
  // The fields below each pass just the key they change, such as { label } or { text }.
  const set = (change: FlowNode["data"]) => session.graph.setData(id, change);
  // Undefined for types the catalog doesn't list. While the catalog is empty, a tool's node can
  // still be given its text, selected and deleted, but shows no summary or settings.
  const tool = catalog.tools.find((one) => one.id === type);
  return (
    <SuiteDrawer title={labelOf(node)} label="Node settings" onClose={() => session.graph.select(null)}>
      {tool && <p className="suite-hint">{tool.summary}</p>}
      {FLOW_INPUT_TYPES.includes(type) && (
        <TextField
          label="Label in the app form"
          maxLength={60}
          spellCheck
          value={data.label ?? ""}
          onChange={({ target }) => set({ label: target.value })}
        />
      )}
      {type === "image_input" && (
        <ImageField node={node} onPick={(asset_id) => session.graph.setData(id, { asset_id })} />
      )}
      {type !== "image_input" && type !== "output" && (
        <TextArea
          label={type === "prompt" ? "Text" : "Instructions"}
          maxLength={3000}
          placeholder={TOOL_PROMPT_HINTS[type]}
          value={data.text ?? ""}
          onChange={({ target }) => set({ text: target.value })}
        />
      )}
      {tool && <ToolSettings catalog={catalog} tool={tool} data={data} onChange={set} />}
      {isSaved && (
        <Button
          icon="message-square"
          variant="quiet"
          onClick={() => session.comments.pinTo({ anchor: id, label: labelOf(node) })}
        >
          Comment on this node
        </Button>
      )}
      <Button icon="trash" variant="quiet" onClick={() => session.graph.removeNode(id)}>
        Delete node
      </Button>
    </SuiteDrawer>
  );
}

interface ToolSettingsProps {
  catalog: StudioCatalog;
  tool: StudioCatalog["tools"][number];
  /**
   * Missing values are shown as their defaults: shape "1:1" and `defaultToolParams`, the same ones
   * that `runTool` in the flows tab falls back to.
   */
  data: FlowNode["data"];
  onChange(change: FlowNode["data"]): void;
}

function ToolSettings({ catalog, tool, data, onChange }: ToolSettingsProps) {
  const { id, images } = tool;
  // `shapes` decides just whether the shape field is shown; its choices come from the catalog's
  // aspects.
  const { models, hasAuto, choosesModel, aspects: shapes } = toolOptions(catalog, tool, images[0] > 0);
  // Keeps the field from having no choices; "1:1" is also its value when the node has none.
  const aspects = catalog.aspects.length > 0 ? catalog.aspects : ["1:1"];
  // A stored id that isn't among the models counts as no choice. With Auto on offer the model then
  // stays undefined, so there is no `max_seconds` to pass on; without Auto the first model stands
  // in for display and for its limit. Nothing is written to the node until the user chooses.
  const model = models.find((one) => one.id === data.model) ?? (hasAuto ? undefined : models[0]);
  return (
    <>
      {choosesModel && (
        <ChoiceField
          label="Model"
          choices={[
            ...(hasAuto ? [["", "Auto"] as const] : []),
            ...models.map((one) => [one.id, one.label] as const),
          ]}
          value={data.model || (model?.id ?? "")}
          onChange={(chosen) => onChange({ model: chosen })}
        />
      )}
      {shapes.length > 0 && (
        <ChoiceField
          label="Shape"
          choices={aspects.map((aspect) => [aspect, ASPECT_LABELS[aspect] ?? aspect])}
          value={data.aspect ?? "1:1"}
          onChange={(aspect) => onChange({ aspect })}
        />
      )}
      <ToolParamsFields
        tool={id}
        params={data.params ?? defaultToolParams(id)}
        onChange={(params) => onChange({ params })}
        voices={catalog.voices}
        stylePresets={catalog.style_presets}
        maxSeconds={model?.max_seconds}
      />
    </>
  );
}
