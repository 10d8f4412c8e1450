/*
 * Lists local sessions and cloud runs together and sends each action to the side that owns the
 * entry. The id decides: cloud entries get their marks through setCloudRunMarks and are removed
 * through useCloudRuns, the others go to the fleet. Opening an entry switches the frame to the
 * home view, changes its tiles and then reports which session the user is at.
 */
import { useMemo, useRef, useState } from "react";
import { type ListedSession, useFleet } from "../agents/index.ts";
import { IconButton } from "../app/controls/Button.tsx";
import { SessionFilterMenu } from "../app/menu/SessionFilterMenu.tsx";
import { showError } from "../app/notices/notices.ts";
import { cloudRunIdOf, isCloudSessionId } from "../home/cloudRuns/cloudRunSession.ts";
import { type CloudRunMarks, setCloudRunMarks } from "../home/cloudRuns/marks.ts";
import { showOlderRuns, useCloudRuns } from "../home/cloudRuns/useCloudRuns.ts";
import { SessionList } from "../home/sessions/SessionList.tsx";
import { hasCloudToken } from "../services/cloudRuns/index.ts";
import { selectRepo } from "../services/repos/index.ts";
import { collapseAllSessionGroups, markAllSessionsRead } from "../services/sessionView.ts";
import { openToSide, selectThread, tilesStore } from "./tiles.ts";
import type { Frame } from "./useFrame.ts";

interface SessionPaneProps {
  frame: Pick<Frame, "view" | "tiles" | "show" | "setTiles" | "newAgent">;
  /** The user turns to a session. */
  onOpened(id: string): void;
  /** There is no place beside the one that is shown. */
  hasOneThread?: boolean;
}

/** The sessions in the sidebar. */
export function SessionPane({ frame, onOpened, hasOneThread = false }: SessionPaneProps) {
  const fleet = useFleet();
  const cloudRuns = useCloudRuns();
  // The memo keeps the same array until one of the two lists changes. Local sessions come first.
  const agents = useMemo(() => [...fleet.agents, ...cloudRuns.agents], [fleet.agents, cloudRuns.agents]);
  /** The marks on cloud runs are kept here; the fleet knows nothing of them. */
  const mark =
    <Name extends keyof CloudRunMarks>(
      name: Name,
      markLocal: (id: string, value: NonNullable<CloudRunMarks[Name]>) => void,
    ) =>
    (id: string, value: NonNullable<CloudRunMarks[Name]>) =>
      isCloudSessionId(id) ? setCloudRunMarks(cloudRunIdOf(id), { [name]: value }) : markLocal(id, value);
  // Makes a click handler from a change to the tiles, so that selecting and opening to the side
  // share the same steps.
  const open = (change: typeof openToSide) => (id: string) => {
    frame.show("home");
    // The store is read again after this, because the change decides what is selected. If B opens
    // beside A and A stays selected, onOpened gets A; with nothing selected it gets B.
    frame.setTiles((tiles) => change(tiles, id));
    // A thread that opens beside another leaves the keys where the user is.
    onOpened(tilesStore.get().sel ?? id);
  };
  return (
    <SessionList
      agents={agents}
      selected={frame.tiles.sel}
      homeActive={frame.view === "home"}
      // Who has no session yet may want to see the team's.
      tools={(agents.length > 0 || hasCloudToken()) && <FilterButton agents={agents} />}
      onSelect={open(selectThread)}
      onOpenToSide={hasOneThread ? undefined : open(openToSide)}
      onRename={mark("name", fleet.rename)}
      onSetPinned={mark("pinned", fleet.setPinned)}
      onSetDone={mark("done", fleet.setDone)}
      onSetArchived={mark("archived", fleet.setArchived)}
      onFork={(id) => {
        // A fork that yields no copy opens nothing, and a failed one is shown as an error.
        fleet.fork(id).then((copy) => copy && open(selectThread)(copy), showError);
      }}
      onRemove={(id) => {
        // Local sessions end here; the steps below are for cloud runs alone.
        if (!isCloudSessionId(id)) return fleet.remove(id);
        // The selection is cleared first, or it would point to a run that is being removed.
        if (id === frame.tiles.sel) frame.setTiles((tiles) => selectThread(tiles, null));
        void cloudRuns.remove(cloudRunIdOf(id));
      }}
      onReachEnd={showOlderRuns}
      onNewSession={(root) => {
        // The folder has to be chosen before the new agent starts. Without one, the current folder
        // stays.
        if (root) selectRepo(root);
        frame.newAgent();
      }}
    />
  );
}

/**
 * Gets the merged list, so marking all as read covers cloud runs as well as local sessions.
 */
function FilterButton({ agents }: { agents: readonly ListedSession[] }) {
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <IconButton
        ref={button}
        icon="filter"
        size={14}
        label="Filter sessions"
        tip="Group, display & filter sessions"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        active={isOpen}
        onClick={() => setOpen(!isOpen)}
      />
      {isOpen && (
        <SessionFilterMenu
          anchor={button}
          onClose={() => setOpen(false)}
          onCollapseAll={collapseAllSessionGroups}
          onMarkAllRead={() => markAllSessionsRead(agents)}
        />
      )}
    </>
  );
}
