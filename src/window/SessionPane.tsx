import { useRef, useState } from "react";
import { useFleet } from "../agents/index.ts";
import { IconButton } from "../app/controls/Button.tsx";
import { SessionFilterMenu } from "../app/menu/SessionFilterMenu.tsx";
import { SessionList } from "../home/sessions/SessionList.tsx";
import { selectRepo } from "../services/repos/index.ts";
import { collapseAllSessionGroups, markAllSessionsRead } from "../services/sessionView.ts";
import { openToSide, selectThread } from "./tiles.ts";
import type { Frame } from "./useFrame.ts";

interface SessionPaneProps {
  frame: Pick<Frame, "view" | "tiles" | "show" | "setTiles" | "newAgent">;
  /** The user turns to a session. */
  onOpened(id: string): void;
}

/** The sessions in the sidebar. */
export function SessionPane({ frame, onOpened }: SessionPaneProps) {
  const fleet = useFleet();
  const open = (change: typeof openToSide) => (id: string) => {
    frame.show("home");
    frame.setTiles((tiles) => change(tiles, id));
    onOpened(id);
  };
  return (
    <SessionList
      agents={fleet.agents}
      selected={frame.tiles.sel}
      homeActive={frame.view === "home"}
      tools={<FilterButton />}
      onSelect={open(selectThread)}
      onOpenToSide={open(openToSide)}
      onRename={fleet.rename}
      onSetPinned={fleet.setPinned}
      onSetDone={fleet.setDone}
      onSetArchived={fleet.setArchived}
      onFork={(id) => {
        const copy = fleet.fork(id);
        if (copy) open(selectThread)(copy);
      }}
      onRemove={fleet.remove}
      onNewSession={(root) => {
        if (root) selectRepo(root);
        frame.newAgent();
      }}
    />
  );
}

function FilterButton() {
  const { agents } = useFleet();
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
