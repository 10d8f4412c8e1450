/*
 * Lays out the agents window: a sidebar, one main view and the dock, with the command palette and
 * dialogs above them. The frame from useFrame holds the view and the tiles, and the sidebar, the
 * home view and the palette all work on it. Opening a thread also selects its repository and moves
 * the focus. Links, files and terminals are sent on to the dock or to the editor view. The window
 * is hidden rather than removed, so that what runs in the dock survives.
 */
import { lazy, useCallback, useEffect, useRef, useState } from "react";
import { type ListedSession, useFleet } from "../agents/index.ts";
import { loadSkills } from "../agents/rules/index.ts";
import { Button, IconButton } from "../app/controls/Button.tsx";
import { CommandPalette, type PaletteCommand } from "../app/palette/CommandPalette.tsx";
import { useLatest } from "../app/popup/dismiss.ts";
import { hasLeft } from "../app/useArrival.ts";
import { useStored } from "../app/useStored.ts";
import { openConnect } from "../connect/openConnect.ts";
import { focusThread } from "../conversation/thread/focusThread.ts";
import { AgentsHome } from "../home/AgentsHome.tsx";
import { isCloudSessionId } from "../home/cloudRuns/cloudRunSession.ts";
import { showOlderRuns, useCloudRuns } from "../home/cloudRuns/useCloudRuns.ts";
import { type SearchHit, searchRestingSessions, searchSessions } from "../home/transcripts.ts";
import { withKeyNames } from "../lib/keyNames.ts";
import { reviewChanges } from "../scm/panel/shownWorktree.ts";
import { requestDockTool, requestOpenAgent, searchesIn, subscribePages } from "../services/buses.ts";
import { selectRepo } from "../services/repos/index.ts";
import { followVaroModule } from "../services/varoHotkey.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../services/workspace/index.ts";
import {
  DockColumn,
  getDock,
  onDockChange,
  openEditorTab,
  openFile,
  openPage,
  setDockOpen,
  showTerminalIn,
} from "../workbench/index.ts";
import { AboutBox } from "./AboutBox.tsx";
import { repoOfAgent } from "./agentRepo.ts";
import { CloudRun, moveToCloud } from "./CloudRuns.tsx";
import { showPreview } from "./editorLayout/editorPanes.ts";
import { getMainView, showMainView } from "./mainView.ts";
import { openFromAgents } from "./openFromAgents.ts";
import { paletteCommands } from "./paletteCommands.ts";
import { RepositoryDialogs } from "./RepositoryDialogs.tsx";
import { SessionPane } from "./SessionPane.tsx";
import { Sidebar } from "./Sidebar.tsx";
import { StartPage } from "./StartPage.tsx";
import { closeSide, openToSide, selectThread } from "./tiles.ts";
import { UpdatePill, UpdateToast, useUpdateNotice } from "./UpdateNotice.tsx";
import { useComeBack } from "./useComeBack.ts";
import { type Frame, useFrame } from "./useFrame.ts";
import { useRepos } from "./useRepos.ts";
import { useWindowKeys } from "./useWindowKeys.ts";
import { PAGES } from "./views.tsx";
import "./agentsWindow.css";

/**
 * Loads the panel when it is first rendered. React's lazy expects a default export, so the named
 * one is handed over as such.
 */
const SourceControlPanel = lazy(async () => ({
  default: (await import("../scm/index.ts")).SourceControlPanel,
}));
/**
 * Defined outside the window component to keep one identity. A component made anew in each render
 * would be mounted afresh each time and lose its state.
 */
const SourceControlTool = ({ shown }: { shown: boolean }) => (
  <SourceControlPanel shown={shown} onOpenFile={openPath} />
);

interface AgentsWindowProps {
  /** On the screen. Hidden, the tools in the dock go on. */
  shown: boolean;
  /**
   * The owner of this component keeps the open state, so it can open the palette too.
   */
  paletteOpen: boolean;
  setPaletteOpen(open: boolean): void;
  onGoToFile(): void;
  onLanguageModels(): void;
}

/** In the selected conversation, or for a new agent. One that still opens passes the keys on. */
const NEXT_MESSAGE =
  ".tile:not([data-beside]) :is(.composer textarea, .tile-closed), .home-start .composer textarea";

/** The frame of the agents window: the sidebar, and one view at a time beside it. */
export function AgentsWindow(props: AgentsWindowProps) {
  const { shown, paletteOpen, setPaletteOpen, onLanguageModels } = props;
  const { agents } = useFleet();
  const repos = useRepos();
  /** The repository follows the thread that the user turns to, and so do the keys. */
  const turnTo = (id: string) => {
    // A thread that isn't among the agents, or has no known repository, leaves the selected
    // repository alone and still gets the focus.
    const session = agents.find((agent) => agent.id === id);
    const repo = session && repoOfAgent(session, repos);
    if (repo) selectRepo(repo.path);
    focusThread(id);
  };
  const face = useRef<HTMLDivElement>(null);
  // The result tells whether there was a field to return to, even when the focus wasn't moved.
  useComeBack(face, shown, () => {
    const field = face.current?.querySelector<HTMLElement>(NEXT_MESSAGE);
    // preventScroll keeps the conversation at the place where the user was reading.
    if (hasLeft()) field?.focus({ preventScroll: true });
    return field != null;
  });
  const frame = useFrame({ onThreadOpened: turnTo });
  const [aboutOpen, setAboutOpen] = useState(false);
  const [update, dismissUpdate] = useUpdateNotice();
  useWindowKeys({ shown, frame, paletteOpen, setPaletteOpen, openFiles: props.onGoToFile });

  // Passed as the effect itself, so it starts once and what it returns serves as its cleanup.
  useEffect(followVaroModule, []);

  const dockOpen = useStored(onDockChange, getDock).open;
  // Taken out of the frame so that showHome depends on this function alone, and not on the whole
  // frame object.
  const { show } = frame;
  // Brings up the agents window before choosing its view, since the editor may be on the screen.
  const showHome = useCallback(() => {
    showMainView("agents");
    show("home");
  }, [show]);
  // Returns what subscribePages gives back, which React calls as the cleanup before subscribing
  // again.
  useEffect(
    () =>
      // Whoever follows a link stays in the view in which it stands.
      subscribePages((url) => {
        // In the editor the link opens as a preview there. Otherwise home is shown first, because
        // the dock is not shown beside the other pages.
        if (getMainView() === "editor") return showPreview(url);
        showHome();
        openPage(url);
      }),
    [showHome],
  );

  // Null stands for home. This also decides whether the dock and its button are shown.
  const Page = frame.view === "home" ? null : PAGES[frame.view];
  // The sidebar and the main view are dropped while the window is hidden. The dock column stays
  // mounted and is merely told that it isn't shown, so its tools keep going.
  return (
    <div ref={face} className="aw" hidden={!shown}>
      {shown && !frame.collapsed && (
        <Sidebar
          frame={frame}
          onSearch={() => setPaletteOpen(true)}
          onLanguageModels={onLanguageModels}
          notice={update && <UpdatePill notice={update} />}
        >
          <SessionPane frame={frame} onOpened={turnTo} />
        </Sidebar>
      )}
      <main className="aw-main">
        <div className="aw-strip window-drag">
          {frame.collapsed && (
            <IconButton
              data-toggles="sidebar"
              icon="panel-left"
              label="Show sidebar"
              onClick={frame.toggleCollapsed}
            />
          )}
          <Button
            variant="quiet"
            className="aw-editor-view"
            icon="code"
            data-tip={withKeyNames("Edit files yourself, with the agent beside them (⇧⌘A)")}
            onClick={() => showMainView("editor")}
          >
            Editor View
          </Button>
          {!Page && (
            <IconButton
              icon="panel-right"
              label="Toggle side panel"
              tip="Toggle the side panel (browser · terminal)"
              active={dockOpen}
              onClick={() => setDockOpen(!dockOpen)}
            />
          )}
        </div>
        <div className="aw-body">
          <div className="aw-view">{shown && (Page ? <Page /> : <HomeView frame={frame} />)}</div>
          <DockColumn
            shown={shown && !Page}
            onRequest={showHome}
            sourceControl={SourceControlTool}
            onOpenInEditor={openInEditor}
          />
        </div>
        {shown && update && <UpdateToast notice={update} onDismiss={dismissUpdate} />}
      </main>
      {paletteOpen && (
        <FramePalette
          frame={frame}
          sessions={agents}
          repoCount={repos.length}
          showAbout={() => setAboutOpen(true)}
          showLanguageModels={onLanguageModels}
          onClose={() => setPaletteOpen(false)}
        />
      )}
      {aboutOpen && <AboutBox onClose={() => setAboutOpen(false)} />}
      <RepositoryDialogs showHome={showHome} />
    </div>
  );
}

/**
 * Opens the tab first, so the editor already has the file when it appears.
 */
const openInEditor = (path: string, root: string) => {
  openEditorTab(path, root);
  showMainView("editor");
};
/**
 * Turns two arguments into the one object that openFile takes, for the panels that pass a path and
 * a root.
 */
const openPath = (path: string, root?: string) => openFile({ path, root });
/**
 * Chooses the folder to review before the source control tool is asked for.
 */
const openChanges = (folder: string) => {
  reviewChanges(folder);
  requestDockTool("scm");
};

/**
 * The workspace's own folder uses the dock's terminal tool. Another folder, such as that of an
 * agent working elsewhere, gets a terminal opened there.
 */
const openTerminal = (folder: string) =>
  folder === getWorkspaceRoot() ? requestDockTool("terminal") : showTerminalIn(folder);

/**
 * Shows the selected cloud run, or else the conversations and their side panes. Changes to the
 * tiles are given as functions of the current tiles, so that two in a row build on each other.
 */
function HomeView({ frame: { tiles, setTiles, modules } }: { frame: Frame }) {
  // Read before the return for cloud runs, since hooks may not be skipped.
  const root = useStored(onWorkspaceRootChanged, getWorkspaceRoot);
  if (isCloudSessionId(tiles.sel)) return <CloudRun sessionId={tiles.sel} />;
  // The marketplace is offered only while the "connect" module is listed and visible; otherwise
  // the handler is undefined.
  const hasConnect = modules.some(({ id, visible }) => id === "connect" && visible);
  // Without a workspace folder the start page is placed inside the home view.
  return (
    <AgentsHome
      selected={tiles.sel}
      onSelect={(id) => setTiles((now) => selectThread(now, id))}
      panes={tiles.side}
      onOpenToSide={(id) => setTiles((now) => openToSide(now, id))}
      onCloseSide={(id) => setTiles((now) => closeSide(now, id))}
      onOpenFile={openFromAgents}
      onOpenTerminal={openTerminal}
      onOpenBrowser={openPage}
      onOpenMarketplace={hasConnect ? openConnect : undefined}
      onOpenChanges={openChanges}
      onMoveToCloud={moveToCloud}
    >
      {!root && <StartPage />}
    </AgentsHome>
  );
}

interface FramePaletteProps {
  frame: ReturnType<typeof useFrame>;
  sessions: readonly ListedSession[];
  repoCount: number;
  showAbout(): void;
  showLanguageModels(): void;
  onClose(): void;
}

/** The lists are made when the palette opens: settings, themes and models may have changed since. */
function FramePalette({ onClose, sessions, ...targets }: FramePaletteProps) {
  // The effect below depends on this number, not on the list. A list that is new but equally long
  // doesn't load the skills again.
  const sessionCount = sessions.length;
  // Begins without skills, so the palette can be used at once while they load.
  const [commands, setCommands] = useState(() => paletteCommands({ ...targets, sessionCount, skills: [] }));
  // The rest of the props form a new object in each render. Reading it through a ref keeps it from
  // starting the effect again.
  const latest = useLatest(targets);
  useEffect(() => {
    // Cleared by the cleanup. Skills that arrive after the palette has closed, or after the number
    // of sessions has changed, are then ignored.
    let isOpen = true;
    const add = (skills: readonly string[]) =>
      isOpen && setCommands(paletteCommands({ ...latest.current, sessionCount, skills }));
    // An empty root is passed as undefined. If loading fails, the commands stay as they are,
    // without skills.
    loadSkills(getWorkspaceRoot() || undefined).then(
      (skills) => add(skills.map(({ name }) => name)),
      () => {},
    );
    return () => {
      isOpen = false;
    };
  }, [latest, sessionCount]);
  const cloudRuns = useCloudRuns();
  // Asks for older cloud runs once, as the palette opens, so that they can be searched too.
  useEffect(showOlderRuns, []);
  // Holds local sessions and cloud runs together. The search reads the ref at each query, so it
  // also finds runs that arrive later.
  const all = useLatest([...sessions, ...cloudRuns.agents]);
  // Kept in state to give the palette the same function in each render. The outer arrow is needed
  // because useState would otherwise call the search as its initializer.
  const [search] = useState(() => (query: string) => searchSessions(all.current, query).map(conversation));
  const [searchFurther] = useState(
    () => async (query: string) => (await searchRestingSessions(sessions, query)).map(conversation),
  );
  return (
    <CommandPalette commands={commands} search={search} searchFurther={searchFurther} onClose={onClose} />
  );
}

/**
 * Turns a search hit into a palette entry. The prefix "chat:" marks its id as that of a
 * conversation.
 */
const conversation = ({ id, title, snippet, found }: SearchHit): PaletteCommand => ({
  id: `chat:${id}`,
  title,
  detail: snippet,
  section: "Conversations",
  icon: "message-square",
  tip: "Open this conversation",
  // Asks for the conversation first, then passes the found text to the search inside it. A hit
  // without found text just opens the conversation.
  run: () => {
    requestOpenAgent(id);
    if (found) searchesIn(id).publish(found);
  },
});
