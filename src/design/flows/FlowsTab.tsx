/*
 * Runs the flow editor: it loads the tool catalog, creates one session for the life of the editor,
 * and gives that session to the toolbar, canvas, inspector, form and comments. The session's state
 * is what they share. An effect ties it to two things outside: the flow named by `flowPlace`,
 * followed in both directions, and a draft of unsaved work, which is restored on opening and
 * stored again after changes.
 */
import { useEffect, useState } from "react";
import { showToast, showUndo, WAY_BACK_MS } from "../../app/notices/notices.ts";
import { useLatest } from "../../app/popup/dismiss.ts";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useSelected } from "../../app/useSelected.ts";
import { FLOW_INPUT_LABELS } from "../../lib/design/flowGraph/graph.ts";
import type { FlowNode, StudioCatalog } from "../../lib/design/records.ts";
import { getDraft, setDraft } from "../../services/drafts.ts";
import { flowPlace } from "../places.ts";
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
import { createFlowSession, type UnsavedFlow } from "./session/flowSession.ts";
import "./flowsTab.css";

/**
 * Shaped like a group of tools, so that inputs can stand in the same list and be looked up by the
 * same label search.
 */
const INPUTS = {
  label: "Inputs",
  tools: Object.entries(FLOW_INPUT_LABELS).map(([id, label]) => ({ id, label })),
};

/** Flows can be looked at and changed without the server that runs them. */
const NO_TOOLS: StudioCatalog = {
  tools: [],
  image_models: [],
  video_models: [],
  music_models: [],
  models_3d: [],
  voices: [],
  style_presets: [],
  aspects: [],
};

/** What isn't saved of a flow lies here while the page or the window is away. */
const DRAFT = "flow";
/**
 * Counted from the first change after a store; later ones don't push it back. Changes at 0, 100
 * and 400 ms are stored together at 500, and one at 600 is stored at 1100.
 */
const KEEP_MS = 500;

/** Media steps that run one after another, drawn on a canvas or filled in as a form. */
export function FlowsTab() {
  // Only the time before the first answer shows the loading text. A failure opens the editor
  // without tools, and if the catalog arrives later, the same editor and its session go on with
  // it.
  const { data, error } = useStudioCatalog();
  if (!data && !error) return <p className="suite-hint">Loading the studio…</p>;
  return <FlowEditor catalog={data ?? NO_TOOLS} problem={data ? null : error} />;
}

async function runTool({ type, data }: FlowNode, { text, assetIds }: { text: string; assetIds: string[] }) {
  // A node stores just what was set, so the rest gets its default here. An empty model, which is
  // the Auto choice, is sent as null.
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
  // The thumbnails find the new assets at once and needn't look them up.
  rememberAssets(assets);
  return assets;
}

/** `problem`: why there are no tools. */
function FlowEditor({ catalog, problem }: { catalog: StudioCatalog; problem: string | null }) {
  const labelOf = ({ type }: Pick<FlowNode, "type">) =>
    [...INPUTS.tools, ...catalog.tools].find(({ id }) => id === type)?.label ?? type;
  // Nobody paints while a flow runs.
  const usable = catalog.tools.filter(({ mask }) => !mask);
  // The session is created once, but the catalog can change after that; through this ref its
  // callbacks use the current labels.
  const latest = useLatest({ labelOf });
  const [session] = useState(() =>
    createFlowSession({
      runTool,
      labelOf: (node) => latest.current.labelOf(node),
      onLeave: (left) =>
        showToast({
          text: `“${left.flow.name}” wasn't saved.`,
          action: { label: "Go back to it", run: () => session.resume(left) },
          duration: WAY_BACK_MS,
        }),
      onNodeRemoved: (node, bringBack) => showUndo(`“${latest.current.labelOf(node)}” deleted`, bringBack),
    }),
  );
  useEffect(() => {
    const left = getDraft<UnsavedFlow>(DRAFT);
    // This comes before the subscription below, so what it changes at once isn't written to
    // `flowPlace`, and `follow` can still read which flow was asked for.
    if (left) session.resume(left);
    else session.start();
    const follow = () => {
      const id = flowPlace.get();
      // The comparison ends the circle: when the session itself has set the place, the ids are
      // equal and nothing is opened again.
      if (id && id !== session.get().flow.id) session.openSaved(id);
    };
    // Not with each step of a drag.
    let timer: ReturnType<typeof setTimeout> | undefined;
    const keep = () => {
      clearTimeout(timer);
      // Without this, `??=` would see the old timer and never plan another store.
      timer = undefined;
      setDraft(DRAFT, session.unsaved() ?? undefined);
    };
    // A closing window may not wait for the timer, so the draft is stored right then.
    window.addEventListener("beforeunload", keep);
    const stops = [
      session.list(),
      flowPlace.subscribe(follow),
      session.subscribe(() => {
        // A flow without an id gives null, which takes the previous flow's id out of the place.
        const { id = null } = session.get().flow;
        if (id !== flowPlace.get()) flowPlace.set(id);
        timer ??= setTimeout(keep, KEEP_MS);
      }),
      () => window.removeEventListener("beforeunload", keep),
      keep,
      session.close,
    ];
    follow();
    // Runs in the order of the list: the subscriptions end first, then `keep` stores the draft and
    // clears its timer, and the session closes last, after its unsaved work was read.
    return () => {
      for (const stop of stops) stop();
    };
  }, [session]);
  // `openings` is the canvas's key: another number makes React build the canvas anew, without the
  // local state of the previous one. The session's own error is shown before the catalog's
  // problem.
  const { view, openings, error, notice } = useSelected(session, (state) => state);
  return (
    <div className="flows">
      <FlowToolbar session={session} />
      <DescribeFlow onBuild={session.build} />
      <SuiteError text={error ?? problem} />
      {notice && !error && <p role="status">{notice}</p>}
      <div className="flow-columns">
        {view === "app" ? (
          <FlowForm session={session} />
        ) : (
          <>
            <ToolList
              label="Add a node"
              groups={[INPUTS, ...toolGroupsOf(usable)]}
              onChoose={session.graph.addNode}
            />
            <FlowCanvas key={openings} session={session} labelOf={labelOf} />
            <FlowInspector session={session} catalog={catalog} labelOf={labelOf} />
          </>
        )}
        <FlowComments session={session} labelOf={labelOf} />
      </div>
    </div>
  );
}
