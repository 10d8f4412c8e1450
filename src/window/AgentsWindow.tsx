import { useMemo, useState } from "react";
import { useFleet } from "../agents/index.ts";
import { IconButton } from "../app/controls/Button.tsx";
import { CommandPalette } from "../app/palette/CommandPalette.tsx";
import { selectRepo } from "../services/repos/index.ts";
import { AboutBox } from "./AboutBox.tsx";
import { repoOfAgent } from "./agentRepo.ts";
import { paletteCommands } from "./paletteCommands.ts";
import { Sidebar } from "./Sidebar.tsx";
import { StartPage } from "./StartPage.tsx";
import { UpdatePill, UpdateToast, useUpdateNotice } from "./UpdateNotice.tsx";
import { useFrame } from "./useFrame.ts";
import { useRepos } from "./useRepos.ts";
import { useWindowKeys } from "./useWindowKeys.ts";
import { PAGES } from "./views.tsx";
import "./agentsWindow.css";

interface AgentsWindowProps {
  paletteOpen: boolean;
  setPaletteOpen(open: boolean): void;
}

/** The frame of the agents window: the sidebar, and one view at a time beside it. */
export function AgentsWindow({ paletteOpen, setPaletteOpen }: AgentsWindowProps) {
  const { agents } = useFleet();
  const repos = useRepos();
  /** The repository follows the thread that the user turns to. */
  const selectRepoOf = (id: string) => {
    const session = agents.find((agent) => agent.id === id);
    const repo = session && repoOfAgent(session, repos);
    if (repo) selectRepo(repo.path);
  };
  const frame = useFrame({ onThreadOpened: selectRepoOf });
  const [aboutOpen, setAboutOpen] = useState(false);
  const [update, dismissUpdate] = useUpdateNotice();
  useWindowKeys({ frame, paletteOpen, setPaletteOpen });

  const Page = frame.view === "home" ? StartPage : PAGES[frame.view];
  return (
    <div className="aw">
      {!frame.collapsed && (
        <Sidebar
          frame={frame}
          onSearch={() => setPaletteOpen(true)}
          notice={update && <UpdatePill notice={update} />}
        />
      )}
      <main className="aw-main">
        <div className="aw-strip window-drag">
          {frame.collapsed && (
            <IconButton icon="panel-left" label="Show sidebar" onClick={frame.toggleCollapsed} />
          )}
        </div>
        <div className="aw-view">{Page && <Page />}</div>
        {update && <UpdateToast notice={update} onDismiss={dismissUpdate} />}
      </main>
      {paletteOpen && (
        <FramePalette
          frame={frame}
          sessionCount={agents.length}
          repoCount={repos.length}
          showAbout={() => setAboutOpen(true)}
          onClose={() => setPaletteOpen(false)}
        />
      )}
      {aboutOpen && <AboutBox onClose={() => setAboutOpen(false)} />}
    </div>
  );
}

interface FramePaletteProps {
  frame: ReturnType<typeof useFrame>;
  sessionCount: number;
  repoCount: number;
  showAbout(): void;
  onClose(): void;
}

/** The list is made when the palette opens: settings, themes and models may have changed since. */
function FramePalette({ onClose, ...now }: FramePaletteProps) {
  const [targets] = useState(now);
  const commands = useMemo(() => paletteCommands(targets), [targets]);
  return <CommandPalette commands={commands} onClose={onClose} />;
}
