import { useEffect, useRef } from "react";
import { Splitter } from "../../app/controls/Splitter.tsx";
import { usePaneSize } from "../../app/controls/usePaneSize.ts";
import { showError } from "../../app/notices/notices.ts";
import { useFocusBack } from "../../app/useFocusBack.ts";
import { useStored } from "../../app/useStored.ts";
import { subscribeDockTool } from "../../services/buses.ts";
import { onSshTerminalRequest, sshTerminalArgs } from "../../services/ssh.ts";
import { useFolderTerminal } from "../terminal/folderTerminals.ts";
import { DockPanel, type DockPanelProps } from "./DockPanel.tsx";
import {
  addDockTab,
  getDock,
  isDockTool,
  onDockChange,
  openSourceControl,
  showFolderTerminal,
} from "./dockTabs.ts";
import "./dockColumn.css";

interface DockColumnProps extends DockPanelProps {
  /** The view that the dock stands beside is on the screen. */
  shown: boolean;
  /** Somebody has asked for a tool. */
  onRequest(): void;
}

const WIDTH = { def: 520, min: 340, max: 960 };

/** The dock beside a view, with the bar that changes its width. Closed, it goes on in the background. */
export function DockColumn({ shown, onRequest, ...provided }: DockColumnProps) {
  const { open, tabs, active } = useStored(onDockChange, getDock);
  const tool = tabs.find(({ id }) => id === active)?.tool;
  useFolderTerminal(open && shown && tool === "terminal", showFolderTerminal);
  const [width, splitter] = usePaneSize("agentBrowserW", WIDTH, -1);
  const column = useRef<HTMLDivElement>(null);
  useFocusBack(column, open && shown);
  useEffect(() => {
    const stops = [
      subscribeDockTool((tool) => {
        if (!isDockTool(tool)) return;
        onRequest();
        if (tool === "scm") openSourceControl();
        else addDockTab(tool);
      }),
      onSshTerminalRequest((ssh) => {
        try {
          sshTerminalArgs(ssh);
        } catch (error) {
          showError(error);
          return;
        }
        onRequest();
        addDockTab("ssh", { ssh });
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [onRequest]);

  if (tabs.length === 0) return null;
  return (
    <div ref={column} className="dock-column" style={{ width }} hidden={!open || !shown}>
      <Splitter
        orientation="vertical"
        title="Drag to resize the browser · double-click to reset"
        {...splitter}
        // A small window may show less of it than the user has chosen.
        onResizeStart={() => splitter.onResize(width - (column.current?.offsetWidth ?? width))}
      />
      <DockPanel {...provided} shown={shown} />
    </div>
  );
}
