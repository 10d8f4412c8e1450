import { type DragEvent, type MouseEvent, useEffect, useState } from "react";
import type { ListedSession } from "../../agents/types.ts";
import { onCommandKey, useLatest } from "../../app/popup/dismiss.ts";
import { SESSION_DRAG_TYPE } from "../../services/dragAndDrop/index.ts";
import type { HomeHost } from "../operations/homeHost.ts";
import { OpenedThread } from "./OpenedThread.tsx";
import type { WindowTools } from "./SessionThread.tsx";
import { inSteadyOrder } from "./tiles.ts";
import { useFamilyTabs } from "./useFamilyTabs.ts";
import "./threadTiles.css";

interface ThreadTilesProps {
  /** The selected one first; at least one. */
  tiles: readonly ListedSession[];
  sessions: readonly ListedSession[];
  selected: string | null;
  host: HomeHost;
  tools: WindowTools;
}

/** One conversation, or several side by side. Each keeps its place in the page whatever is shown around it. */
export function ThreadTiles({ tiles, sessions, selected, host, tools }: ThreadTilesProps) {
  const [expandedId, setExpandedId] = useState<string | null>(null);
  const isTiled = tiles.length > 1;
  const expanded = isTiled ? tiles.find(({ id }) => id === expandedId) : undefined;
  const tabs = useFamilyTabs(sessions, isTiled ? undefined : tiles[0]);
  const toggleExpanded = (id: string) => setExpandedId(id === expanded?.id ? null : id);
  const latest = useLatest(toggleExpanded);
  const [toggle] = useState(() => (id: string) => latest.current(id));
  useExpandKey(isTiled && selected ? () => toggleExpanded(selected) : null);

  const drop = (event: DragEvent) => {
    const id = event.dataTransfer.getData(SESSION_DRAG_TYPE);
    if (!id) return;
    event.preventDefault();
    setExpandedId(null);
    host.openToSide(id);
  };
  const columns = expanded ? 1 : tiles.length;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu of the session list does the same
    <div
      className="tiles"
      style={{ gridTemplateColumns: `repeat(${columns}, minmax(min(300px, 100%), 1fr))` }}
      onDragOver={acceptSession}
      onDrop={drop}
    >
      {inSteadyOrder(tiles).map((session) => (
        // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: Ctrl+1 to 3 do the same
        <div
          key={session.id}
          className={`tile ${isTiled && session.id === selected ? "is-focused" : ""}`}
          data-beside={session.id === selected ? undefined : ""}
          style={{ order: tiles.indexOf(session) }}
          hidden={expanded !== undefined && expanded !== session}
          onClick={(event) => {
            if (isPlainPress(event)) host.select(session.id);
          }}
        >
          <OpenedThread
            session={session}
            host={host}
            tools={tools}
            tabs={tabs}
            isCompared={sessions.some((other) => isRival(other, session))}
            tile={isTiled ? (session === expanded ? "expanded" : "tiled") : undefined}
            onToggleExpanded={toggle}
          />
        </div>
      ))}
    </div>
  );
}

/** Another result of the same comparison that hasn't been put away. */
const isRival = (other: ListedSession, { id, compareGroup }: ListedSession): boolean =>
  compareGroup !== undefined && other.compareGroup === compareGroup && other.id !== id && !other.archived;

function acceptSession(event: DragEvent): void {
  if (!event.dataTransfer.types.includes(SESSION_DRAG_TYPE)) return;
  event.preventDefault();
  event.dataTransfer.dropEffect = "link";
}

const CONTROLS = "button, a, input, textarea, select, summary, label, [contenteditable], [role='separator']";

/** Whether a press means the tile itself: not a control, the end of a text selection or a menu above the page. */
function isPlainPress({ target, currentTarget }: MouseEvent): boolean {
  const element = target as Element;
  return (
    currentTarget.contains(element) &&
    !element.closest(CONTROLS) &&
    window.getSelection()?.isCollapsed !== false
  );
}

/** Without anything to toggle the key keeps its own meaning. */
function useExpandKey(toggle: (() => void) | null): void {
  const latest = useLatest(toggle);
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== "Enter" || !event.shiftKey || !latest.current) return;
      event.preventDefault();
      latest.current();
    };
    return onCommandKey(onKey);
  }, [latest]);
}
