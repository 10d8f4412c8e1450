/*
 * Shows the activity chosen in the editor store and keeps a hidden view for each one opened
 * before. The views take tabs and the active file from that store and send chosen files back to
 * it. Explorer and outline have refresh keys of their own, tied to being on the screen. The
 * session list is the exception, mounted only while visible; its choice goes to the tiles store,
 * which the agent pane reads as well.
 */
import { lazy, type ReactNode, Suspense, useState } from "react";
import { showError } from "../../app/notices/notices.ts";
import { useStored } from "../../app/useStored.ts";
import { useWorkspaceRefresh } from "../../app/useWorkspaceRefresh.ts";
import { openFolder } from "../../services/repos/index.ts";
import { getWorkspaceFolders } from "../../services/workspace/index.ts";
import { EditorSide, OutlinePanel, type RepositoryOf, SearchPanel } from "../../workbench/editorParts.ts";
import {
  type EditorActivity,
  getEditorView,
  lookAtFile,
  onEditorViewChange,
  openEditorTab,
} from "../../workbench/index.ts";
import { SessionPane } from "../SessionPane.tsx";
import { selectThread, tilesStore } from "../tiles.ts";
import { getEditorPanes, onEditorPanesChange, openTerminal, setEditorPanes } from "./editorPanes.ts";

const SourceControlPanel = lazy(async () => ({
  default: (await import("../../scm/index.ts")).SourceControlPanel,
}));

interface SideBarProps {
  shown: boolean;
  repositoryOf: RepositoryOf;
  refreshKey: number;
}

/** One activity at a time; those that were opened stay as they were left. */
export function SideBar({ shown, repositoryOf, refreshKey }: SideBarProps) {
  const { activity, tabs, active } = useStored(onEditorViewChange, getEditorView);
  const { searches } = useStored(onEditorPanesChange, getEditorPanes);
  const [opened, setOpened] = useState<ReadonlySet<EditorActivity>>(new Set());
  const [folders, setFolders] = useState(getWorkspaceFolders);
  // The key of the last render that read the folders, kept so that a change can be noticed while
  // rendering.
  const [foldersKey, setFoldersKey] = useState(refreshKey);
  const explorerKey = useWorkspaceRefresh(shown && activity === "explorer");
  const outlineKey = useWorkspaceRefresh(shown && activity === "symbols");
  // Setting state during render makes React start again before it paints, so a newly chosen
  // activity has its view in the first frame. The check ends the repetition, and the new Set is
  // needed because React compares state by identity.
  if (!opened.has(activity)) setOpened(new Set([...opened, activity]));
  if (foldersKey !== refreshKey) {
    setFoldersKey(refreshKey);
    const next = getWorkspaceFolders();
    // Compared by content, so an equal list keeps the old array and SearchPanel sees the same
    // folders prop after a refresh that changed no folder.
    if (JSON.stringify(next) !== JSON.stringify(folders)) setFolders(next);
  }
  // Functions instead of elements, so a view that was never opened is not built and the lazy
  // source control code is not loaded for it. A new EditorActivity without an entry here is a type
  // error.
  const views: Record<EditorActivity, () => ReactNode> = {
    explorer: () => (
      <EditorSide
        file={active ?? undefined}
        repositoryOf={repositoryOf}
        refreshKey={explorerKey}
        onOpen={({ path, root }, keysStay) =>
          keysStay ? lookAtFile({ path, root }) : openEditorTab(path, root)
        }
        onOpenTerminal={openTerminal}
        onOpenFolder={() => void openFolder().catch(showError)}
      />
    ),
    search: () => <SearchPanel folders={folders} focusKey={searches} onOpen={openEditorTab} />,
    scm: () => (
      <Suspense>
        <SourceControlPanel shown={shown && activity === "scm"} onOpenFile={openEditorTab} />
      </Suspense>
    ),
    symbols: () => (
      <OutlinePanel files={tabs} active={active} refreshKey={outlineKey} onOpen={openEditorTab} />
    ),
    // The list asks git about every session for as long as it is there.
    agent: () => shown && activity === "agent" && <Sessions />,
  };
  // A Set keeps the order of insertion and the id is the key, so going from explorer to search and
  // back only flips `hidden`; neither view is mounted again.
  return [...opened].map((id) => (
    <div key={id} className="eside-view" hidden={id !== activity}>
      {views[id]()}
    </div>
  ));
}

const showAgentPane = () => setEditorPanes({ agent: true });

/** A session opens in the pane beside the code. */
function Sessions() {
  const tiles = useStored(tilesStore.subscribe, tilesStore.get);
  const frame = {
    view: "home" as const,
    tiles,
    show: () => {},
    setTiles: tilesStore.set,
    // Null is passed in place of a session id, and the pane is opened as well because the agent
    // column may be closed.
    newAgent: () => {
      tilesStore.set((now) => selectThread(now, null));
      showAgentPane();
    },
  };
  return <SessionPane frame={frame} onOpened={showAgentPane} hasOneThread />;
}
