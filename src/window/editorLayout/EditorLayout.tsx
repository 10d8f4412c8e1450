/*
 * Arranges the title bar, the side columns, the code, the preview and the terminal, and hands each
 * its part of the shared state. Which panes are open comes from the editorPanes store, and the key
 * that makes views read again comes from the workspace; both flow down as props. The side columns
 * and the terminal are only hidden when closed, so `shown` is combined with the pane's own flag on
 * the way down to tell them that they are off the screen. The preview and the checkpoints dialog
 * are mounted only while they are open.
 */
import { useEffect, useRef } from "react";
import { Splitter } from "../../app/controls/Splitter.tsx";
import { usePaneSize } from "../../app/controls/usePaneSize.ts";
import { AppErrorBoundary } from "../../app/errors/AppErrorBoundary.tsx";
import { useFocusBack } from "../../app/useFocusBack.ts";
import { useNarrow } from "../../app/useMatch.ts";
import { useStored } from "../../app/useStored.ts";
import { useWorkspaceRefresh } from "../../app/useWorkspaceRefresh.ts";
import { getWorkspaceRoot } from "../../services/workspace/index.ts";
import { BrowserPane, CheckpointsDialog, EditorPane, useRepositories } from "../../workbench/editorParts.ts";
import { enterShownFile, getEditorView, onEditorViewChange } from "../../workbench/index.ts";
import { useComeBack } from "../useComeBack.ts";
import { ActivityBar } from "./ActivityBar.tsx";
import { AgentSide } from "./AgentSide.tsx";
import { fitPanes, getEditorPanes, onEditorPanesChange, PREVIEW, setEditorPanes } from "./editorPanes.ts";
import { SideBar } from "./SideBar.tsx";
import { SidePane } from "./SidePane.tsx";
import { TerminalArea } from "./TerminalArea.tsx";
import { TitleBar } from "./TitleBar.tsx";
import "./editorLayout.css";

interface EditorLayoutProps {
  /** On the screen. Hidden, its terminal and what is written go on. */
  shown: boolean;
  checkpointsOpen: boolean;
  /**
   * The open flag lives above this component because the command palette opens the same dialog;
   * the layout can only ask for a change.
   */
  setCheckpointsOpen(open: boolean): void;
  onLanguageModels(): void;
}

/**
 * Pixels, since the resulting sizes go into inline styles as plain numbers.
 */
const SIDE_BAR = { def: 240, min: 160, max: 520 };
const AGENT = { def: 360, min: 260, max: 720 };
const TERMINAL = { def: 220, min: 90, max: 640 };

/** The face of the main window for those who edit themselves. */
export function EditorLayout(props: EditorLayoutProps) {
  const { shown, checkpointsOpen, setCheckpointsOpen } = props;
  const panes = useStored(onEditorPanesChange, getEditorPanes);
  // The terminal lies below its splitter, so the sign is turned round: moving the bar down by 30
  // has to take a height of 220 to 190. SidePane does the same for the right column.
  const [terminalHeight, terminalSplitter] = usePaneSize("terminalH", TERMINAL, -1);
  const refreshKey = useWorkspaceRefresh(shown);
  const { active } = useStored(onEditorViewChange, getEditorView);
  const isNarrow = useNarrow();
  // Has to run only when the width changes sides. Going narrow, fitPanes records which panes are
  // open and closes them; a second narrow call would record the closed state, and nothing would
  // come back with the room. A first run on a wide window changes nothing, as nothing has been
  // folded yet.
  useEffect(() => fitPanes(isNarrow), [isNarrow]);
  const face = useRef<HTMLDivElement>(null);
  useComeBack(face, shown, enterShownFile);
  const terminal = useRef<HTMLDivElement>(null);
  useFocusBack(terminal, panes.terminal);
  // The result is a lookup by root, not one repository, so the explorer and the editor can ask it
  // about files from different folders. With no file open the root passed here is undefined.
  const repositoryOf = useRepositories(refreshKey, active?.root);
  return (
    <div ref={face} className="elayout" hidden={!shown}>
      <TitleBar
        shown={shown}
        onCheckpoints={() => setCheckpointsOpen(true)}
        onLanguageModels={props.onLanguageModels}
      />
      <div className="elayout-body">
        <ActivityBar />
        <SidePane
          side="left"
          name="sidebarW"
          range={SIDE_BAR}
          label="Side bar"
          splitterTitle="Resize sidebar"
          hidden={!panes.sideBar}
          className="eside"
        >
          <AppErrorBoundary>
            <SideBar shown={shown && panes.sideBar} repositoryOf={repositoryOf} refreshKey={refreshKey} />
          </AppErrorBoundary>
        </SidePane>
        <main className="ecentre">
          <AppErrorBoundary>
            <EditorPane shown={shown} repositoryOf={repositoryOf} refreshKey={refreshKey} />
          </AppErrorBoundary>
          {panes.preview !== null && (
            <div className="epreview">
              <BrowserPane
                name={PREVIEW}
                request={panes.preview}
                focusKey={panes.previewsAsked}
                onClose={() => setEditorPanes({ preview: null })}
              />
            </div>
          )}
          {panes.terminal && (
            <Splitter orientation="horizontal" title="Resize terminal" {...terminalSplitter} />
          )}
          <div
            ref={terminal}
            className="eterminal"
            style={{ height: terminalHeight }}
            hidden={!panes.terminal}
          >
            <TerminalArea shown={shown && panes.terminal} />
          </div>
        </main>
        <SidePane
          side="right"
          name="agentW"
          range={AGENT}
          label="Agent panel"
          splitterTitle="Resize agent panel"
          hidden={!panes.agent}
          className="eagent"
        >
          <AppErrorBoundary>
            <AgentSide shown={shown && panes.agent} />
          </AppErrorBoundary>
        </SidePane>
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
