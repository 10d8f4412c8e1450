import { useEffect, useState } from "react";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useSelected } from "../../app/useSelected.ts";
import { FLOW_INPUT_LABELS } from "../../lib/design/flowGraph/graph.ts";
import type { FlowNode, StudioCatalog } from "../../lib/design/records.ts";
import { makeAssets } from "../studio/client.ts";
import { ToolList, toolGroupsOf } from "../studio/ToolList.tsx";
import { defaultToolParams } from "../studio/tools.ts";
import { useStudioCatalog } from "../studio/useStudioCatalog.ts";
import { rememberAssets } from "./assets.ts";
import { FlowCanvas } from "./canvas/FlowCanvas.tsx";
import { DescribeFlow } from "./DescribeFlow.tsx";
import { FlowComments } from "./FlowComments.tsx";
import { FlowForm } from "./FlowForm.tsx";
import { FlowInspector } from "./FlowInspector.tsx";
import { FlowToolbar } from "./FlowToolbar.tsx";
import { createFlowSession } from "./session/flowSession.ts";
import "./flowsTab.css";

const INPUTS = {
  label: "Inputs",
  tools: Object.entries(FLOW_INPUT_LABELS).map(([id, label]) => ({ id, label })),
};

/** Media steps that run one after another, drawn on a canvas or filled in as a form. */
export function FlowsTab() {
  const { data: catalog, error } = useStudioCatalog();
  if (!catalog) return <p className="suite-hint">{error ?? "Loading the studio…"}</p>;
  return <FlowEditor catalog={catalog} />;
}

async function runTool({ type, data }: FlowNode, { text, assetIds }: { text: string; assetIds: string[] }) {
  const { model, aspect = "1:1", params = defaultToolParams(type) } = data;
  const assets = await makeAssets({
    tool: type,
    text,
    asset_ids: assetIds,
    mask: null,
    model: model || null,
    aspect,
    n: 1,
    params,
  });
  rememberAssets(assets);
  return assets;
}

function FlowEditor({ catalog }: { catalog: StudioCatalog }) {
  const labelOf = ({ type }: Pick<FlowNode, "type">) =>
    FLOW_INPUT_LABELS[type] ?? catalog.tools.find(({ id }) => id === type)?.label ?? type;
  const [session] = useState(() => createFlowSession({ runTool, labelOf }));
  useEffect(() => {
    session.start();
    session.reload().catch(session.report);
    return session.close;
  }, [session]);
  const { view, error, notice } = useSelected(session, (state) => state);
  return (
    <div className="flows">
      <FlowToolbar session={session} />
      <DescribeFlow onBuild={session.build} />
      <SuiteError text={error} />
      {notice && !error && <p role="status">{notice}</p>}
      <div className="flow-columns">
        {view === "app" ? (
          <FlowForm session={session} />
        ) : (
          <>
            <ToolList
              label="Add a node"
              groups={[INPUTS, ...toolGroupsOf(catalog.tools)]}
              onChoose={session.graph.addNode}
            />
            <FlowCanvas session={session} labelOf={labelOf} />
            <FlowInspector session={session} catalog={catalog} labelOf={labelOf} />
          </>
        )}
        <FlowComments session={session} labelOf={labelOf} />
      </div>
    </div>
  );
}
