import { createState } from "../../../lib/createState.ts";
import { type FlowDraft, newFlowDraft } from "../../../lib/design/flowGraph/graph.ts";
import { tidyFlowLayout } from "../../../lib/design/flowGraph/order.ts";
import type { Flow, FlowNode, Visibility } from "../../../lib/design/records.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { wait } from "../../../lib/wait.ts";
import { CloudError } from "../../../services/controlPlane/client.ts";
import { keepAsking } from "../../../services/controlPlane/keepAsking.ts";
import type { LiveMessage } from "../../../services/controlPlane/liveChannel.ts";
import { createCommenting } from "../../comments/commenting.ts";
import { createLiveEditing, type LiveEditing } from "../../liveEditing.ts";
import {
  buildFlowFromDescription,
  deleteFlow,
  listFlows,
  requestFlowTicket,
  saveFlow,
  setFlowVisibility,
} from "../client.ts";
import { type FlowContent, flowFormat, MAX_NAME } from "./flowFormat.ts";
import {
  FIRST_STATE,
  type FlowState,
  filledGraph,
  NOT_LIVE,
  NOTHING_CHOSEN,
  NOTHING_RUN,
  NOTHING_SAID,
} from "./flowState.ts";
import { createGraphEditing } from "./graphEditing.ts";
import { FlowFailure, runFlow } from "./runFlow.ts";

/** Others see a drag as a flow of changes, without one message for each frame. */
const BATCH_MS = 60;
const JOINING_LOOK_MS = 100;

const contentOf = ({ graph, name }: Pick<Flow, "graph" | "name">): FlowContent => ({ graph, name });

/** A flow with what was done to it since it was stored. */
export interface UnsavedFlow {
  flow: FlowDraft;
  stored: FlowContent;
}

export interface FlowTools {
  runTool: Parameters<typeof runFlow>[1]["runTool"];
  labelOf(node: FlowNode): string;
  /** Another flow was opened over one that isn't saved. */
  onLeave?(left: UnsavedFlow): void;
  onNodeRemoved?(node: FlowNode, bringBack: () => void): void;
}

/** The open flow, and all that can be done with it. */
export function createFlowSession({ runTool, labelOf, onLeave, onNodeRemoved }: FlowTools) {
  const state = createState(FIRST_STATE);
  const { get, set } = state;
  const comments = createCommenting();
  const report = (error: unknown) => set({ notice: null, error: messageOf(error) });
  const tell = (notice: string) => set({ error: null, notice });

  /** The flow in the cloud, as far as this editor knows. */
  let stored: FlowContent = contentOf(get().flow);
  let live: LiveEditing<FlowContent> | null = null;
  /** Two people who add a node at once must not give it the same id. */
  let ownSuffix = "";
  /** A node that is brought back, or somebody's change that is on its way, must not meet another one. */
  let formerIds = new Set<string>();
  /** Ends with the flow that is open: a late answer must not change the next one. */
  let opened = new AbortController();

  /** Of the saved flow that the user wants to see next. */
  let stopAsking = () => {};

  const reload = async () => set({ saved: await listFlows() });
  const reloadQuietly = () => void reload().catch(report);

  async function readStored(id: string): Promise<Flow> {
    await reload();
    const flow = get().saved.find((one) => one.id === id);
    if (!flow) throw new CloudError("This flow was deleted, or isn't shared with you any more.", 404);
    return flow;
  }

  /** Null when all is stored. */
  function unsaved(): UnsavedFlow | null {
    const { flow } = get();
    return flowFormat.diff(stored, contentOf(flow)) && { flow, stored };
  }

  function open(flow: FlowDraft, base = contentOf(flow)): void {
    const left = unsaved();
    if (left) onLeave?.(left);
    close();
    opened = new AbortController();
    formerIds = new Set();
    stored = base;
    const view = flow.is_app ? "app" : "edit";
    const openings = get().openings + 1;
    set({ flow, openings, view, ...NOTHING_CHOSEN, ...NOTHING_RUN, ...NOTHING_SAID });
    comments.reset();
    connect();
  }

  function disconnect(): void {
    live?.close();
    live = null;
    ownSuffix = "";
    set({ live: NOT_LIVE });
  }

  function close(): void {
    stopAsking();
    opened.abort();
    disconnect();
  }

  /** For a flow that has a place in the cloud. */
  function connect(): void {
    const { id } = get().flow;
    if (!id) return;
    const editing = createLiveEditing<FlowContent, object>({
      format: flowFormat,
      start: stored,
      async load() {
        const stored = await readStored(id);
        // Sharing may have been taken back while this computer was asleep.
        if (live === editing && stored.visibility !== get().flow.visibility)
          adoptVisibility(stored.visibility);
        return { doc: contentOf(stored), heard: stored.heard };
      },
      requestTicket: () => requestFlowTicket(id),
      onChange(content, change) {
        // What others did is no change of this user that would have to be saved over something newer.
        stored = flowFormat.apply(stored, change);
        set(({ flow }) => ({ flow: { ...flow, ...content } }));
      },
      onMessage: hear,
      batchMs: BATCH_MS,
    });
    live = editing;
    editing.subscribe(() => {
      if (live === editing) set(({ live }) => ({ live: { ...live, ...editing.get() } }));
    });
    editing.edit(contentOf(get().flow));
    follow();
  }

  function follow(): void {
    const isShared = live !== null && get().flow.visibility === "workspace";
    if (get().live.isShared === isShared) return;
    set(({ live }) => ({ live: { ...live, isShared } }));
    if (isShared) live?.share();
    else live?.unshare();
  }

  function adoptVisibility(visibility: Visibility): void {
    set(({ flow }) => ({ flow: { ...flow, visibility } }));
    follow();
  }

  /** What the user sees stays, and can be saved as a flow of their own. */
  function detach(notice: string): void {
    disconnect();
    const { id: _, is_own: __, ...flow } = get().flow;
    set({ flow: { ...flow, visibility: "private" } });
    tell(notice);
    reloadQuietly();
  }

  function hear({ type, conn, visibility, is_app }: LiveMessage): void {
    const isLost = type === "saved" && visibility === "private" && !get().flow.is_own;
    if (isLost) detach("This flow isn't shared with you any more. You can save it as your own.");
    else if (type === "closed") detach("This flow was deleted by its owner.");
    else if (type === "hello") ownSuffix = String(conn).slice(0, 3);
    else if (type === "comments") comments.refresh();
    else if (type === "saved") {
      const saved = { visibility: visibility as Visibility, is_app: is_app === true };
      set(({ flow }) => ({ flow: { ...flow, ...saved } }));
      follow();
      reloadQuietly();
    }
  }

  function change(content: Partial<FlowContent>): void {
    set(({ flow }) => ({ flow: { ...flow, ...content } }));
    live?.edit(contentOf(get().flow));
  }

  const graph = createGraphEditing({
    state,
    change: (graph) => change({ graph }),
    report,
    onSelect: (selected) => live?.point({ selected }),
    ownSuffix: () => ownSuffix,
    formerIds: () => formerIds,
  });

  function removeNode(id: string): void {
    const { signal } = opened;
    const before = contentOf(get().flow);
    const node = before.graph.nodes.find((one) => one.id === id);
    graph.removeNode(id);
    // Into what the flow has become since.
    const back = flowFormat.diff(contentOf(get().flow), before);
    if (!node || !back) return;
    onNodeRemoved?.(node, () => {
      if (!signal.aborted) change(flowFormat.apply(contentOf(get().flow), back));
    });
  }

  /**
   * Others may have stored the flow since it was opened. What they did comes by the live connection, if there is
   * one; else it is fetched now, or saving would put back the past.
   */
  async function catchUp(id: string, { signal }: AbortController): Promise<void> {
    while (live?.connection() === "joining") if (!(await wait(JOINING_LOOK_MS, signal))) return;
    if (live?.connection() === "current") return;
    const found = await readStored(id);
    if (signal.aborted) return;
    adoptVisibility(found.visibility);
    const newest = contentOf(found);
    const own = flowFormat.diff(stored, contentOf(get().flow));
    stored = newest;
    change(own ? flowFormat.apply(newest, own) : newest);
  }

  async function save(isApp = get().flow.is_app): Promise<void> {
    const session = opened;
    const { id } = get().flow;
    set(NOTHING_SAID);
    try {
      if (id) await catchUp(id, session);
      if (session.signal.aborted) return;
      if (live) await live.startSaving();
      if (session.signal.aborted) return;
      const sent = { ...get().flow, is_app: isApp, heard: live?.contained() };
      const reply = await saveFlow(sent);
      reloadQuietly();
      if (session.signal.aborted) return;
      stored = contentOf(sent);
      // What was typed meanwhile stays, and so does what others did.
      const { is_app, is_own = true, visibility } = reply;
      set(({ flow }) => ({ flow: { ...flow, id: reply.id, is_app, is_own } }));
      if (id) adoptVisibility(visibility);
      tell("Saved.");
      if (!id) connect();
    } catch (error) {
      if (!session.signal.aborted) report(error);
    }
  }

  /** Several people fill in an app at the same time: what one of them enters is no change of the flow. */
  function fill(id: string, data: FlowNode["data"]): void {
    if (!get().flow.is_app) graph.setData(id, data);
    else set(({ answers }) => ({ answers: new Map(answers).set(id, { ...answers.get(id), ...data }) }));
  }

  async function run(): Promise<void> {
    const { signal } = opened;
    const isOpen = () => !signal.aborted;
    set({ ...NOTHING_SAID, ...NOTHING_RUN, isRunning: true });
    try {
      await runFlow(get().view === "app" ? filledGraph(get()) : get().flow.graph, {
        runTool,
        labelOf,
        signal,
        onStatus: (id, status) =>
          isOpen() && set(({ statuses }) => ({ statuses: new Map(statuses).set(id, status) })),
        onResult: (id, made) =>
          isOpen() && set(({ results }) => ({ results: new Map(results).set(id, made) })),
      });
      if (isOpen()) tell("Flow finished. Every result is in your library.");
    } catch (error) {
      if (!isOpen()) return;
      report(error);
      if (error instanceof FlowFailure) graph.select(error.nodeId);
    } finally {
      if (isOpen()) set({ isRunning: false });
    }
  }

  return {
    subscribe: state.subscribe,
    get,
    /** Reads the list of saved flows. Answers how to give that up. */
    list: () =>
      keepAsking(
        reload,
        () => {},
        (error) => set({ error }),
      ),
    fill,
    run,
    save,
    graph: { ...graph, removeNode },
    comments,

    start: () => open(newFlowDraft()),
    unsaved,
    resume: ({ flow, stored }: UnsavedFlow) => open(flow, stored),
    /** Opens the flow as it is stored now, which may be newer than the list. */
    openSaved(id: string): void {
      stopAsking();
      stopAsking = keepAsking(
        () => readStored(id),
        open,
        (error) => set({ error }),
      );
    },
    /** Answers whether there is a draft now. */
    async build(description: string): Promise<boolean> {
      const session = opened;
      set(NOTHING_SAID);
      try {
        const { name, graph, note } = await buildFlowFromDescription(description);
        if (session.signal.aborted) return false;
        open({ ...newFlowDraft(), name, graph: tidyFlowLayout(graph) });
        tell(["Here's a draft. Adjust any node, then Run or Save.", note].filter(Boolean).join(" "));
        return true;
      } catch (error) {
        if (!session.signal.aborted) report(error);
        return false;
      }
    },
    async remove(): Promise<void> {
      const { id } = get().flow;
      if (!id) return;
      try {
        await deleteFlow(id);
        if (get().flow.id === id) {
          stored = contentOf(get().flow);
          open(newFlowDraft());
        }
        reloadQuietly();
      } catch (error) {
        report(error);
      }
    },

    rename: (name: string) => change({ name: name.slice(0, MAX_NAME) }),
    /** At once for a stored flow: others see it, or don't any more, whether or not it is saved again. */
    async setShared(isShared: boolean): Promise<void> {
      const { signal } = opened;
      const { id } = get().flow;
      const visibility = isShared ? "workspace" : "private";
      try {
        if (id) await setFlowVisibility(id, visibility);
        if (!signal.aborted) adoptVisibility(visibility);
      } catch (error) {
        if (!signal.aborted) report(error);
      }
    },
    setView: (view: FlowState["view"]) => set({ view }),

    point(x: number, y: number) {
      live?.point({ x: Math.round(x), y: Math.round(y), selected: get().selected });
    },
    close,
  };
}

export type FlowSession = ReturnType<typeof createFlowSession>;
