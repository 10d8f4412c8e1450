/*
 * Connects the agent panel to the rest of the window. The selected session is read from the tiles
 * store and a choice made in the panel is written back there, so other views of that store follow
 * along. The remaining callbacks turn what the panel asks for into editor tabs, terminals, the
 * preview or the source control activity.
 */
import { useStored } from "../../app/useStored.ts";
import { openConnect } from "../../connect/openConnect.ts";
import { isCloudSessionId } from "../../home/cloudRuns/cloudRunSession.ts";
import { AgentPanel } from "../../home/sidePane/AgentPanel.tsx";
import { reviewChanges } from "../../scm/panel/shownWorktree.ts";
import { isModuleVisible } from "../../services/modules/index.ts";
import { textsOf } from "../../workbench/editorParts.ts";
import { getEditorView, openEditorTab } from "../../workbench/index.ts";
import { CloudRun, moveToCloud } from "../CloudRuns.tsx";
import { showMainView } from "../mainView.ts";
import { selectThread, tilesStore } from "../tiles.ts";
import { openActivity, openTerminal, showPreview } from "./editorPanes.ts";

/** The session that the agents window shows goes on beside the code. */
export function AgentSide({ shown }: { shown: boolean }) {
  const { sel } = useStored(tilesStore.subscribe, tilesStore.get);
  return (
    <AgentPanel
      shown={shown}
      sessionId={sel}
      onSessionChange={select}
      openFiles={readOpenFiles}
      cloudRun={isCloudSessionId(sel) && <CloudRun sessionId={sel} />}
      onOpenFile={openInEditor}
      onOpenTerminal={openTerminal}
      onOpenChanges={openChanges}
      onOpenBrowser={showPreview}
      onMoveToCloud={moveToCloud}
      onOpenMarketplace={isModuleVisible("connect") ? openMarketplace : undefined}
    />
  );
}

const select = (id: string | null) => tilesStore.set((now) => selectThread(now, id));
const openInEditor = (path: string, root?: string) => openEditorTab(path, root);
/**
 * The folder is handed over first; openActivity then also unfolds the side bar if it was closed.
 */
const openChanges = (folder: string) => {
  reviewChanges(folder);
  openActivity("scm");
};

const openMarketplace: typeof openConnect = (...filter) => {
  showMainView("agents");
  openConnect(...filter);
};

/** The shown one first. */
function readOpenFiles() {
  const { tabs, active } = getEditorView();
  // Path and root are compared together, since two workspace folders can hold the same relative
  // path. With tabs A, B, C and B active, textsOf gets B, A, C.
  const others = tabs.filter(({ path, root }) => path !== active?.path || root !== active.root);
  return textsOf(active ? [active, ...others] : others);
}
