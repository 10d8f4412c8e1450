/*
 * Shows either the open conversations as tiles or, when there are none, the start page for new
 * agents. Which conversations are open is the parent's state: this component asks for changes
 * through callbacks and gets them back as props. The views below it act through one `host` object,
 * which reads the newest props at the moment of each call. Only the parent session of a coming
 * sub-session is kept here, as it must last while the view changes from tiles to the start page.
 */
import { type ReactNode, useMemo, useState } from "react";
import { useFleet } from "../agents/index.ts";
import type { AgentSession } from "../agents/types.ts";
import { showToast } from "../app/notices/notices.ts";
import { useLatest } from "../app/popup/dismiss.ts";
import { focusThread } from "../conversation/thread/focusThread.ts";
import { useChatLookup } from "./automation/useAutomation.ts";
import { HomeStart } from "./HomeStart.tsx";
import type { HomeHost } from "./operations/homeHost.ts";
import { useReadMarks } from "./sessions/useReadMarks.ts";
import type { WindowTools } from "./threads/SessionThread.tsx";
import { ThreadTiles } from "./threads/ThreadTiles.tsx";
import { MOST_SIDE_THREADS, tilesOf } from "./threads/tiles.ts";

export interface AgentsHomeProps extends WindowTools {
  selected: string | null;
  onSelect(id: string | null): void;
  /** Sessions beside the selected one. */
  panes: readonly string[];
  onOpenToSide(id: string): void;
  onCloseSide(id: string): void;
  /** Shown below the composer. */
  children?: ReactNode;
}

/** A composer for new agents, or the conversations that the user has opened, side by side. */
export function AgentsHome(props: AgentsHomeProps) {
  const { selected, panes, onOpenFile, onOpenTerminal, onOpenChanges, onOpenBrowser } = props;
  const { onOpenMarketplace, onMoveToCloud } = props;
  const fleet = useFleet();
  // Lets the memoized `host` see current props and fleet without being rebuilt whenever they
  // change.
  const latest = useLatest({ ...props, fleet });
  const [subSessionOf, setSubSessionOf] = useState<AgentSession | null>(null);

  const host = useMemo(
    (): HomeHost => ({
      // Getters, so that a read gives the present value; plain fields would freeze what was there
      // when the object was made.
      get fleet() {
        return latest.current.fleet;
      },
      get selected() {
        return latest.current.selected;
      },
      select: (id) => latest.current.onSelect(id),
      openToSide(id) {
        const { panes, onOpenToSide, onSelect } = latest.current;
        onOpenToSide(id);
        // `panes` was read before the call above, so this tells whether the places were already
        // taken. An id that is in a pane already needs no room and brings no notice.
        if (panes.length >= MOST_SIDE_THREADS && !panes.includes(id)) {
          const action = { label: "Show", run: () => onSelect(id) };
          showToast({ text: "There is no room for a fourth conversation: it is in the list.", action });
        }
      },
      close(id) {
        const { selected, panes, onSelect, onCloseSide } = latest.current;
        // Closing the selected conversation moves the selection to the first pane, or to null if
        // there is none; closing another one leaves the selection alone.
        const next = id === selected ? (panes[0] ?? null) : selected;
        if (id === selected) onSelect(next);
        else onCloseSide(id);
        if (next) focusThread(next);
      },
      startSubSession(parent) {
        // The parent is noted first, then the selection is cleared, so that the start page can
        // take the place of the tiles.
        setSubSessionOf(parent);
        latest.current.onSelect(null);
      },
    }),
    [latest],
  );
  // Rebuilt only when one of the callbacks changes, so that a render for other reasons passes the
  // same object down.
  const tools = useMemo(
    (): WindowTools => ({
      onOpenFile,
      onOpenTerminal,
      onOpenChanges,
      onOpenBrowser,
      onOpenMarketplace,
      onMoveToCloud,
    }),
    [onOpenFile, onOpenTerminal, onOpenChanges, onOpenBrowser, onOpenMarketplace, onMoveToCloud],
  );

  // The same tiles decide what is shown and are handed to the read marks.
  const tiles = tilesOf(fleet.agents, selected, panes);
  useChatLookup(host);
  useReadMarks(fleet, selected, tiles);
  return tiles.length > 0 ? (
    <ThreadTiles tiles={tiles} sessions={fleet.agents} selected={selected} host={host} tools={tools} />
  ) : (
    <HomeStart
      host={host}
      tools={tools}
      subSessionOf={subSessionOf}
      onSubSessionOver={() => setSubSessionOf(null)}
    >
      {props.children}
    </HomeStart>
  );
}
