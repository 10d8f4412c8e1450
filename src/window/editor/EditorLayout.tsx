/*
 * Arranges the title bar, activity bar, side bar, editor, preview, terminal and agent panel, with
 * splitters between them. `editorPanes` says which panes are open, and `usePaneSize` supplies each
 * size along with the props of its splitter. Side bar and terminal are merely hidden when closed,
 * so they stay mounted and keep their state; the preview, the splitters and the checkpoints dialog
 * are removed. Side bar and editor have separate error boundaries, so a failure while drawing one
 * leaves the other standing.
 */
import { Splitter } from "../../app/controls/Splitter.tsx";
import { usePaneSize } from "../../app/controls/usePaneSize.ts";
import { AppErrorBoundary } from "../../app/errors/AppErrorBoundary.tsx";
import { useStored } from "../../app/useStored.ts";
import { getWorkspaceRoot } from "../../services/workspace/index.ts";
import {
  BrowserPane,
  CheckpointsDialog,
  EditorPane,
  useRepositoryState,
  useWorkspaceRefresh,
} from "../../workbench/editorLayout.ts";
import { getEditorView } from "../../workbench/index.ts";
import { ActivityBar } from "./ActivityBar.tsx";
import { AgentSide } from "./AgentSide.tsx";
import { getEditorPanes, onEditorPanesChange, setEditorPanes } from "./editorPanes.ts";
import { SideBar } from "./SideBar.tsx";
import { TerminalArea } from "./TerminalArea.tsx";
import { TitleBar } from "./TitleBar.tsx";
import "./editorLayout.css";

interface EditorLayoutProps {
  /** On the screen. Hidden, its terminal and what is written go on. */
  shown: boolean;
  /**
   * The dialog's state lives with the parent; the title bar here opens it, and the dialog closes
   * itself through the setter.
   */
  checkpointsOpen: boolean;
  setCheckpointsOpen(open: boolean): void;
  onLanguageModels(): void;
}

/**
 * Sizes are in pixels, as React reads bare numbers in a style.
 */
const SIDE_BAR = { def: 240, min: 160, max: 520 };
const AGENT = { def: 360, min: 260, max: 720 };
const TERMINAL = { def: 220, min: 90, max: 640 };

/** The face of the main window for those who edit themselves. */
export function EditorLayout(props: EditorLayoutProps) {
  const { shown, checkpointsOpen, setCheckpointsOpen } = props;
  const panes = useStored(onEditorPanesChange, getEditorPanes);
  const [sideWidth, sideSplitter] = usePaneSize("sidebarW", SIDE_BAR);
  // The -1 goes to the panes that come after their splitter, this one and the terminal; the side
  // bar comes before its own and does without.
  const [agentWidth, agentSplitter] = usePaneSize("agentW", AGENT, -1);
  const [terminalHeight, terminalSplitter] = usePaneSize("terminalH", TERMINAL, -1);
  // One key serves the repository state, the side bar and the editor, so that they refresh
  // together. Reading it separately in each could leave them showing different moments.
  const refreshKey = useWorkspaceRefresh(shown);
  const repository = useRepositoryState(refreshKey);
  return (
    <div className="elayout" hidden={!shown}>
      <TitleBar onCheckpoints={() => setCheckpointsOpen(true)} onLanguageModels={props.onLanguageModels} />
      <div className="elayout-body">
        <ActivityBar />
        <aside className="eside" style={{ width: sideWidth }} hidden={!panes.sideBar} aria-label="Side bar">
          <AppErrorBoundary>
            <SideBar shown={shown && panes.sideBar} repository={repository} refreshKey={refreshKey} />
          </AppErrorBoundary>
        </aside>
        {panes.sideBar && <Splitter orientation="vertical" title="Resize sidebar" {...sideSplitter} />}
        <main className="ecentre">
          <AppErrorBoundary>
            <EditorPane shown={shown} repository={repository} refreshKey={refreshKey} />
          </AppErrorBoundary>
          {panes.preview !== null && (
            <div className="epreview">
              <BrowserPane url={panes.preview} onClose={() => setEditorPanes({ preview: null })} />
            </div>
          )}
          {panes.terminal && (
            <Splitter orientation="horizontal" title="Resize terminal" {...terminalSplitter} />
          )}
          <div className="eterminal" style={{ height: terminalHeight }} hidden={!panes.terminal}>
            <TerminalArea />
          </div>
        </main>
        {panes.agent && <Splitter orientation="vertical" title="Resize agent panel" {...agentSplitter} />}
        <aside
          className="eagent"
          style={{ width: agentWidth }}
          hidden={!panes.agent}
          aria-label="Agent panel"
        >
          {shown && <AgentSide />}
        </aside>
      </div>
      {checkpointsOpen && (
        <CheckpointsDialog
          root={getWorkspaceRoot()}
          openFiles={getEditorView().tabs}
          onClose={() => setCheckpointsOpen(false)}
        />
      )}
    </div>
  );
}
