import { type ComponentType, lazy, Suspense, useEffect, useRef, useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { OwnedTabs } from "../../app/controls/OwnedTabs.tsx";
import { ShortcutKeys } from "../../app/controls/ShortcutKeys.tsx";
import { AppErrorBoundary } from "../../app/errors/AppErrorBoundary.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { MenuButton } from "../../app/menu/MenuButton.tsx";
import { MenuItem } from "../../app/menu/MenuRows.tsx";
import { showError } from "../../app/notices/notices.ts";
import { useStored } from "../../app/useStored.ts";
import { useWasShown } from "../../app/useWasShown.ts";
import { getBrowserUrl } from "../../services/browser/index.ts";
import { BrowserPane } from "../browser/BrowserPane.tsx";
import { goOnInTool, mayCloseTool } from "../closing.ts";
import {
  addDockTab,
  closeDockTab,
  DOCK_TOOLS,
  type DockTab,
  type DockTool,
  dockTabName,
  getDock,
  markTerminalUsed,
  onDockChange,
  openPage,
  showDockTab,
} from "./dockTabs.ts";
import "./dockPanel.css";

// Terminal and code editor are larger than all the rest of the window.
const DockFileEditor = lazy(async () => ({
  default: (await import("../editor/DockFileEditor.tsx")).DockFileEditor,
}));
const TerminalPanel = lazy(async () => ({
  default: (await import("../terminal/TerminalPanel.tsx")).TerminalPanel,
}));
const DockImageViewer = lazy(async () => ({
  default: (await import("../image/DockImageViewer.tsx")).DockImageViewer,
}));
const CanvasPicker = lazy(async () => ({
  default: (await import("../canvas/CanvasPicker.tsx")).CanvasPicker,
}));
const DockMemoryViewer = lazy(async () => ({
  default: (await import("../memory/DockMemoryViewer.tsx")).DockMemoryViewer,
}));

/** Tools that the window provides. */
export interface DockPanelProps {
  sourceControl: ComponentType<{ shown: boolean }>;
  /** Goes on with a file in the editor layout. */
  onOpenInEditor?(path: string, root: string): void;
}

/** Tools in tabs. All stay as they are while another one, or none, is shown. */
export function DockPanel({ shown, ...provided }: DockPanelProps & { shown: boolean }) {
  const { open, asked, tabs, active } = useStored(onDockChange, getDock);
  return (
    <section className="dock" aria-label="Tools">
      <div className="dock-tabs">
        <div className="dock-strip">
          <OwnedTabs label="Tools" ids={tabs.map(dockTabName)} />
          {tabs.map((tab) => (
            <TabButton key={tab.id} tab={tab} active={tab.id === active} />
          ))}
        </div>
        <NewTabButton />
      </div>
      {tabs.map((tab) => (
        <div
          key={tab.id}
          className="dock-tool"
          role="tabpanel"
          aria-label={tab.title}
          hidden={tab.id !== active}
        >
          <AppErrorBoundary>
            <Suspense fallback={open && asked && tab.id === active && isTerminal(tab) && <ComingTerminal />}>
              <Tool
                {...provided}
                tab={tab}
                chosen={open && tab.id === active}
                asked={asked}
                dockShown={shown}
              />
            </Suspense>
          </AppErrorBoundary>
        </div>
      ))}
    </section>
  );
}

const isTerminal = ({ tool }: DockTab) => tool === "terminal" || tool === "ssh";

/** Has the keys until its code is loaded: a command must not land in a message, whose Enter sends it to an agent. */
function ComingTerminal() {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => place.current?.focus(), []);
  return <div ref={place} tabIndex={-1} />;
}

const closeWhenMeant = async (id: number) => {
  if (await mayCloseTool(dockTabName({ id }))) closeDockTab(id);
};

function TabButton({ tab: { id, tool, title }, active }: { tab: DockTab; active: boolean }) {
  const { icon, shortcut } = DOCK_TOOLS[tool];
  const close = () => void closeWhenMeant(id).catch(showError);
  const frame = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (active) frame.current?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [active]);
  return (
    <div ref={frame} className={`dock-tab ${active ? "is-active" : ""}`}>
      <button
        type="button"
        role="tab"
        id={dockTabName({ id })}
        aria-selected={active}
        data-tip={title}
        onClick={() => {
          showDockTab(id);
          goOnInTool(dockTabName({ id }));
        }}
        onAuxClick={(event) => event.button === 1 && close()}
      >
        <Icon name={icon} size={14} />
        <span>{title}</span>
        {shortcut && active && <ShortcutKeys keys={shortcut} />}
      </button>
      <IconButton
        icon="x"
        size={12}
        label="Close tab"
        onMouseDown={(event) => event.preventDefault()}
        onClick={close}
      />
    </div>
  );
}

const MENU_TOOLS = (Object.keys(DOCK_TOOLS) as DockTool[]).filter((tool) => !DOCK_TOOLS[tool].onRequestOnly);

const NewTabButton = () => (
  <MenuButton label="New tab" button={(props) => <IconButton {...props} icon="plus" label="New tab" />}>
    {(close) =>
      MENU_TOOLS.map((tool) => (
        <MenuItem
          key={tool}
          icon={DOCK_TOOLS[tool].icon}
          label={DOCK_TOOLS[tool].label}
          onClick={() => {
            close();
            addDockTab(tool);
          }}
        />
      ))
    }
  </MenuButton>
);

interface ToolProps extends DockPanelProps {
  tab: DockTab;
  /** Whether the open dock shows this tool. */
  chosen: boolean;
  asked: boolean;
  /** The dock's place in the window is on the screen. */
  dockShown: boolean;
}

function Tool({ tab, chosen, asked, dockShown, sourceControl: SourceControl, onOpenInEditor }: ToolProps) {
  const shown = chosen && dockShown;
  const [firstPage] = useState(() => ({ url: getBrowserUrl() }));
  const wasShown = useWasShown(shown);
  switch (tab.tool) {
    case "editor":
      return (
        <DockFileEditor
          name={dockTabName(tab)}
          request={tab.file}
          shown={shown}
          onOpenInEditor={onOpenInEditor}
        />
      );
    case "browser":
      // After a reload of the window there may be many, and each page comes when it is looked at.
      if (!wasShown) return null;
      return (
        <BrowserPane
          name={dockTabName(tab)}
          request={tab.page ?? firstPage}
          // Whoever opens one for no page is about to type an address.
          focusKey={tab.page ? 0 : 1}
          onClose={() => closeDockTab(tab.id)}
        />
      );
    case "terminal":
    case "ssh":
      // The terminal takes the focus when it is chosen, not when the user comes back to the view beside the dock.
      return (
        <TerminalPanel
          name={dockTabName(tab)}
          target={tab.ssh}
          cwd={tab.cwd}
          shown={chosen && asked}
          onUsed={() => markTerminalUsed(tab.id)}
          onPreview={openPage}
        />
      );
    case "scm":
      return <SourceControl shown={shown} />;
    case "image":
      return <DockImageViewer shown={shown} />;
    case "canvas":
      return <CanvasPicker />;
    case "memory":
      return <DockMemoryViewer shown={shown} />;
  }
}
