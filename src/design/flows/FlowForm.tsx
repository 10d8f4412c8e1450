/*
 * Presents a flow as a plain form: prompt inputs become text areas, the other inputs become image
 * fields, and the assets made by the last nodes appear below. Values are read from `filledGraph`
 * and written with `session.fill`, unlike the inspector, which writes to the graph's nodes through
 * `session.graph`.
 */
import { TextArea } from "../../app/controls/TextField.tsx";
import { useSelected } from "../../app/useSelected.ts";
import { FLOW_INPUT_TYPES, flowFormInputs } from "../../lib/design/flowGraph/graph.ts";
import type { FlowGraph, FlowNode } from "../../lib/design/records.ts";
import { AssetThumb } from "./AssetThumb.tsx";
import { ImageField } from "./ImageField.tsx";
import type { FlowSession } from "./session/flowSession.ts";
import { filledGraph } from "./session/flowState.ts";

/** The flow as an app: its inputs as fields, and what comes out at its end. */
export function FlowForm({ session }: { session: FlowSession }) {
  const state = useSelected(session, (state) => state);
  const { results } = state;
  const graph = filledGraph(state);
  const inputs = flowFormInputs(graph);
  // `results` maps a node's id to asset ids; a node that has none yet adds nothing. The set shows
  // an asset once even if two last nodes hold it, and React needs the ids unique as keys.
  const made = new Set(lastNodes(graph).flatMap(({ id }) => results.get(id) ?? []));
  return (
    <div className="flow-form">
      {inputs.length === 0 && (
        <p className="suite-hint">This flow has no inputs — add Image or Prompt nodes on the canvas.</p>
      )}
      {inputs.map((node) =>
        node.type === "prompt" ? (
          <TextArea
            key={node.id}
            label={node.data.label || "Prompt"}
            rows={2}
            maxLength={3000}
            value={node.data.text ?? ""}
            onChange={({ target }) => session.fill(node.id, { text: target.value })}
          />
        ) : (
          <ImageField key={node.id} node={node} onPick={(asset_id) => session.fill(node.id, { asset_id })} />
        ),
      )}
      {made.size > 0 && (
        <section className="flow-results" aria-label="Results">
          {[...made].map((id) => (
            <AssetThumb key={id} id={id} size="large" />
          ))}
        </section>
      )}
    </div>
  );
}

/** The flow's outputs; without any, the tools that feed nothing. */
function lastNodes({ nodes, edges }: FlowGraph): FlowNode[] {
  // With prompt → A → B and no output node, B alone is returned, since A feeds B. An unconnected
  // prompt also feeds nothing, but input types are left out because they make nothing.
  const outputs = nodes.filter(({ type }) => type === "output");
  if (outputs.length > 0) return outputs;
  return nodes.filter(
    ({ id, type }) => !FLOW_INPUT_TYPES.includes(type) && !edges.some(({ from }) => from === id),
  );
}
