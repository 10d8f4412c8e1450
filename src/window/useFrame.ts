/** What the agents window shows, and the operations that its buttons, keys, palette and buses share. */
import { useCallback, useEffect, useState } from "react";
import { flushSync } from "react-dom";
import { leaveField } from "../app/leaveField.ts";
import { isCoveredByDialog, useLatest } from "../app/popup/dismiss.ts";
import { useNarrow } from "../app/useMatch.ts";
import { useStored } from "../app/useStored.ts";
import { setMarketplaceFilter } from "../connect/openConnect.ts";
import {
  type ComposerCommand,
  publishComposerCommand,
  subscribeNewAgent,
  subscribeOpenAgent,
  subscribeOpenModule,
} from "../services/buses.ts";
import { createLocalStore } from "../services/localStore.ts";
import {
  getModuleStates,
  getShownTools,
  isModuleVisible,
  type ModuleState,
  onModulesChange,
  syncModuleAccess,
  type ToolId,
} from "../services/modules/index.ts";
import { onRepoOpened } from "../services/repos/index.ts";
import { whileWatched } from "../services/whileWatched.ts";
import { getMainView, onMainViewChange, showMainView } from "./mainView.ts";
import { NO_TILES, selectThread, type Tiles, tilesStore } from "./tiles.ts";
import type { ViewId } from "./views.tsx";

const navCollapsed = createLocalStore<boolean>({
  key: "tw.aw.navCollapsed",
  read: (stored) => stored === "1",
  encode: (collapsed) => (collapsed ? "1" : "0"),
  decode: (text) => text,
  followOtherWindows: false,
});

/** Once it is on the screen; a dialog that somebody opened meanwhile keeps the keys. */
const focusComposerSoon = () =>
  setTimeout(() => {
    if (!isCoveredByDialog()) publishComposerCommand({ type: "focus" });
  });

export interface Frame {
  view: ViewId;
  tiles: Tiles;
  modules: readonly ModuleState[];
  tools: ReadonlySet<ToolId>;
  collapsed: boolean;
  toggleCollapsed(): void;
  show(view: ViewId): void;
  setTiles(next: Tiles | ((tiles: Tiles) => Tiles)): void;
  /** Answers whether the module opened: one that is hidden or switched off stays closed. */
  openModule(id: string): boolean;
  /** The composer for a new agent; threads beside it stay. */
  newAgent(): void;
  /** Shows the composer for a new agent, then hands it the command. */
  tellComposer(command: ComposerCommand): void;
  canGoBack: boolean;
  goBack(): void;
}

export interface FrameOptions {
  /** A thread was asked for from outside the window. */
  onThreadOpened(id: string): void;
}

export function useFrame(options: FrameOptions): Frame {
  const latest = useLatest(options);
  const [shown, setView] = useState<ViewId>("home");
  const now = useLatest(shown);
  const setShown = useCallback(
    (next: ViewId) => {
      if (next !== now.current) leaveField();
      setView(next);
    },
    [now],
  );
  const tiles = useStored(tilesStore.subscribe, tilesStore.get);
  const isNarrow = useNarrow();
  const [openedNarrow, setOpenedNarrow] = useState(false);
  const chosen = useStored(navCollapsed.subscribe, navCollapsed.get);
  const collapsed = isNarrow ? !openedNarrow : chosen;
  const modules = useStored(onModulesChange, getModuleStates);
  const tools = useStored(onModulesChange, getShownTools);

  const allowed =
    shown === "home" ||
    tools.has(shown as ToolId) ||
    modules.some((module) => module.id === shown && module.visible);
  // A module that is hidden or switched off while it is open gives way for good.
  if (!allowed) setView("home");
  const view = allowed ? shown : "home";

  const openModule = useCallback(
    (id: string) => {
      if (!isModuleVisible(id) && !getShownTools().has(id as ToolId)) return false;
      showMainView("agents");
      setShown(id === "build" ? "home" : (id as ViewId));
      return true;
    },
    [setShown],
  );

  useEffect(() => {
    const sync = (signal?: AbortSignal) => {
      if (getMainView() === "agents") void syncModuleAccess(signal);
    };
    const stops = [whileWatched(sync), onMainViewChange(() => sync())];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);

  useEffect(() => {
    const showHome = (next: Tiles) => {
      showMainView("agents");
      setShown("home");
      tilesStore.set(next);
    };
    const stops = [
      subscribeNewAgent(() => {
        // The composer listens once it is on the screen.
        flushSync(() => showHome(NO_TILES));
        publishComposerCommand({ type: "new-agent" });
      }),
      subscribeOpenAgent((id) => {
        showHome(selectThread(tilesStore.get(), id));
        latest.current.onThreadOpened(id);
      }),
      subscribeOpenModule(openModule),
      onRepoOpened(() => {
        // Whoever edits goes on with the files of the folder, and a conversation about another one would write there.
        if (getMainView() === "editor") return tilesStore.set(NO_TILES);
        showHome(NO_TILES);
        focusComposerSoon();
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [openModule, latest, setShown]);

  const showComposer = () => {
    setShown("home");
    tilesStore.set((now) => selectThread(now, null));
  };
  const tellComposer = (command: ComposerCommand) => {
    // The composer listens once it is on the screen, and the bus holds nothing back while this window listens.
    flushSync(showComposer);
    publishComposerCommand(command);
  };
  return {
    view,
    tiles,
    modules,
    tools,
    collapsed,
    toggleCollapsed() {
      flushSync(() => (isNarrow ? setOpenedNarrow(collapsed) : navCollapsed.set(!collapsed)));
      // The button that was pressed has given way to the other one.
      document.querySelector<HTMLElement>("[data-toggles=sidebar]")?.focus();
    },
    show: setShown,
    setTiles: tilesStore.set,
    openModule(id) {
      // What was asked for at an earlier visit doesn't narrow this one.
      setMarketplaceFilter({});
      const isOpen = openModule(id);
      if (id === "build") focusComposerSoon();
      return isOpen;
    },
    newAgent: () => tellComposer({ type: "focus" }),
    tellComposer,
    canGoBack: view !== "home" || tiles.sel !== null || tiles.side.length > 0,
    goBack() {
      setShown("home");
      tilesStore.set(NO_TILES);
    },
  };
}
