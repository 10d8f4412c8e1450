/** What stands around the code in the editor layout. */
import { createState } from "../../lib/createState.ts";
import { getBrowserUrl } from "../../services/browser/index.ts";
import { type EditorActivity, showActivity, turnToTool } from "../../workbench/index.ts";
import { addTerminal, getTerminals, nameOfTerminal } from "./terminals.ts";

export interface EditorPanes {
  sideBar: boolean;
  terminal: boolean;
  /** The user has opened it, and wants to type there. */
  terminalAsked: boolean;
  agent: boolean;
  /** Page of the browser preview. */
  preview: { url: string } | null;
  /** Grows with each wish to go on in the preview. */
  previewsAsked: number;
  /** Grows with each wish to search. */
  searches: number;
}

const panes = createState<EditorPanes>({
  sideBar: true,
  terminal: true,
  terminalAsked: false,
  agent: true,
  preview: null,
  previewsAsked: 0,
  searches: 0,
});

/** Names the preview. */
export const PREVIEW = "editor-preview";

export const getEditorPanes = panes.get;
export const onEditorPanesChange = panes.subscribe;
export const setEditorPanes = panes.set;

type Toggled = "sideBar" | "terminal" | "agent";
export const togglePane = (pane: Toggled): void =>
  panes.set((now) => ({
    [pane]: !now[pane],
    ...(pane === "terminal" && { terminalAsked: !now.terminal }),
  }));

/** To the terminal, and away from it for whoever is there. */
export function turnToTerminal(): void {
  const isShown = panes.get().terminal;
  if (!isShown || !turnToTool(nameOfTerminal(getTerminals().active))) togglePane("terminal");
}

let folded: Pick<EditorPanes, Toggled> | null = null;

/** Where there is room for the code alone, the rest closes. It comes back with the room. */
export function fitPanes(isNarrow: boolean): void {
  const { sideBar, terminal, agent } = panes.get();
  if (isNarrow) {
    folded = { sideBar, terminal, agent };
    panes.set({ sideBar: false, terminal: false, terminalAsked: false, agent: false });
  } else if (folded) {
    panes.set({
      sideBar: sideBar || folded.sideBar,
      terminal: terminal || folded.terminal,
      agent: agent || folded.agent,
    });
    folded = null;
  }
}

/** In the side bar; sessions open beside the code. */
export function openActivity(activity: EditorActivity): void {
  showActivity(activity);
  panes.set((now) => ({
    sideBar: true,
    agent: now.agent || activity === "agent",
    searches: now.searches + (activity === "search" ? 1 : 0),
  }));
}

/** Without an address the user wants to go on there. */
export const showPreview = (url?: string): void =>
  panes.set((now) => ({
    preview: url ? { url } : (now.preview ?? { url: getBrowserUrl() }),
    previewsAsked: now.previewsAsked + (url ? 0 : 1),
  }));

export function openTerminal(cwd?: string): void {
  addTerminal(cwd);
  panes.set({ terminal: true, terminalAsked: true });
}
