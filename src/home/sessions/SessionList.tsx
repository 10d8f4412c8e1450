/*
 * Draws the sessions in groups that can be folded, with a menu, renaming in place and a hover
 * card. Sessions and the selection come in as props, and changes to them go out through callbacks;
 * the menu, the renaming and the hovered row are held here by id. Preferences, read marks,
 * repository and pull request states live in outside stores that are read at each drawing, so the
 * list subscribes to them just to be drawn again. Rows share one actions object, which reaches the
 * current callbacks through a ref.
 */
import { type KeyboardEvent, type ReactNode, useEffect, useMemo, useRef, useState } from "react";
import type { ListedSession } from "../../agents/types.ts";
import { useLatest } from "../../app/popup/dismiss.ts";
import type { Box } from "../../app/popup/place.ts";
import { useStored } from "../../app/useStored.ts";
import { getRepoStatus, onRepoStatusChanged } from "../../services/repos/index.ts";
import {
  ARCHIVED_GROUP_KEY,
  getReadWatermark,
  getSessionViewPrefs,
  onSessionViewChange,
} from "../../services/sessionView.ts";
import { loadSettings, onSettingsChange } from "../../services/settings/appSettings.ts";
import {
  getWorkspaceFolders,
  onWorkspaceModelChanged,
  onWorkspaceRootChanged,
} from "../../services/workspace/index.ts";
import { isSessionUnread, onSessionRead, relativeAge } from "./activity.ts";
import {
  getPullRequestStatus,
  onPullRequestStatusChange,
  sessionCheckoutPath,
  sessionEnvironment,
} from "./checkout.ts";
import { PINNED_GROUP_KEY, type SessionGroup, shownGroups } from "./grouping.ts";
import { SessionGroupHeader } from "./SessionGroupHeader.tsx";
import { SessionHoverCard, useHoverCard } from "./SessionHoverCard.tsx";
import { SessionMenu } from "./SessionMenu.tsx";
import { SessionRow, type SessionRowActions } from "./SessionRow.tsx";
import { useCollapsedGroups } from "./useCollapsedGroups.ts";
import { useGitPolls } from "./useGitPolls.ts";
import "./sessionList.css";

export interface SessionListProps {
  agents: readonly ListedSession[];
  selected: string | null;
  /** The selected session is on the screen. */
  homeActive: boolean;
  /** At the right of the heading. */
  tools?: ReactNode;
  onSelect(id: string): void;
  onOpenToSide?(id: string): void;
  onRename(id: string, name: string): void;
  onSetPinned(id: string, on: boolean): void;
  onSetDone(id: string, on: boolean): void;
  onSetArchived(id: string, on: boolean): void;
  onFork(id: string): void;
  onRemove(id: string): void;
  onNewSession?(root: string | null): void;
  /** The user has come near the end of the list. */
  onReachEnd?(): void;
}

export function SessionList(props: SessionListProps) {
  const { agents, selected, homeActive, tools } = props;
  useRedrawOn(onSessionViewChange, onSessionRead, onRepoStatusChanged, onPullRequestStatusChange);
  const folders = useStored(onFoldersChange, getWorkspaceFolders);
  const diffStat = useStored(onSettingsChange, loadSettings).sessionDiffStat;
  useGitPolls(agents);

  const [menu, setMenu] = useState<{ id: string; at: Box } | null>(null);
  const [renaming, setRenaming] = useState<string | null>(null);
  const [hovered, hover] = useHoverCard();
  const latest = useLatest(props);
  // Depends on latest and hover rather than on the props, so new callbacks from the parent don't
  // make a new object for the rows. Reading latest.current at the time of the call still reaches
  // the newest ones.
  const actions = useMemo(
    (): SessionRowActions => ({
      select(id) {
        // Also cancels a card whose delay is still running, which would otherwise open after the
        // click.
        hover(id, null);
        latest.current.onSelect(id);
      },
      // The row goes elsewhere, and a row that is gone never tells that the pointer has left it.
      setPinned(id, on) {
        hover(id, null);
        latest.current.onSetPinned(id, on);
      },
      setArchived(id, on) {
        hover(id, null);
        latest.current.onSetArchived(id, on);
      },
      openMenu(id, { x, y }) {
        hover(id, null);
        // The pointer's position as a box without width or height, because the menu is placed by a
        // box.
        setMenu({ id, at: { left: x, right: x, top: y, bottom: y } });
      },
      endRename(id, text) {
        setRenaming(null);
        // undefined means that the renaming was given up; any other text is passed on.
        if (text !== undefined) latest.current.onRename(id, text);
      },
      hover,
    }),
    [latest, hover],
  );

  const prefs = getSessionViewPrefs();
  const groups = shownGroups(agents, prefs, folders);
  const [collapsed, toggleGroup] = useCollapsedGroups(groups);
  // Stands below the hooks, which React needs to run in the same order at every drawing.
  if (agents.length === 0 && !tools) return null;

  const watermark = getReadWatermark();
  const open = groups.filter(({ key }) => !collapsed.has(key)).flatMap((group) => group.agents);
  // One row in the list is the tab stop: the selected one if its group is open, else the first row
  // of the open groups. Otherwise a selection inside a folded group would leave no row to tab to.
  const tabStop = open.some(({ id }) => id === selected) ? selected : open[0]?.id;
  const row = (session: ListedSession) => {
    const path = sessionCheckoutPath(session);
    return (
      <SessionRow
        key={session.id}
        session={session}
        isActive={homeActive && session.id === selected}
        isUnread={isSessionUnread(session, watermark)}
        isRenaming={session.id === renaming}
        isTabStop={session.id === tabStop}
        display={prefs.display}
        diffStat={diffStat}
        age={prefs.display.includes("updated") ? relativeAge(session.createdAt) : ""}
        repo={path ? getRepoStatus(path) : undefined}
        pullRequest={path ? getPullRequestStatus(path) : undefined}
        actions={actions}
      />
    );
  };
  // Menu and card keep only an id, so both vanish by themselves once their session is no longer in
  // the list.
  const sessionWithId = (id: string | undefined) => agents.find((session) => session.id === id);
  const menuSession = sessionWithId(menu?.id);
  // An open menu keeps the card away.
  const hoveredSession = menu ? undefined : sessionWithId(hovered?.id);
  return (
    <section className="sl" aria-label="Sessions">
      <header className="sl-head">
        <h2>Sessions</h2>
        {tools}
      </header>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: keys move between the buttons inside */}
      <div
        className="sl-groups"
        onKeyDown={moveByArrows}
        onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
          // The menu stands at a fixed point and would no longer be beside its row.
          setMenu(null);
          // True when less than one view's height is left below. With 3000 in all and a view of
          // 600, it begins just past a scrollTop of 1800. It can hold for many scroll events in a
          // row, so onReachEnd has to bear repeated calls.
          if (scrollHeight - scrollTop < 2 * clientHeight) props.onReachEnd?.();
        }}
      >
        {groups.length === 0 && (
          <p className="sl-none">
            {agents.length === 0 ? "No sessions yet." : "No session matches the filters."}
          </p>
        )}
        {groups.map((group) => (
          <div key={group.key} className="sl-group">
            <SessionGroupHeader
              group={group}
              isOpen={!collapsed.has(group.key)}
              onToggle={() => toggleGroup(group.key)}
              onNewSession={newSessionIn(group, props)}
            />
            {!collapsed.has(group.key) && group.agents.map(row)}
          </div>
        ))}
      </div>
      {menu && menuSession && (
        <SessionMenu
          {...props}
          session={menuSession}
          at={menu.at}
          onStartRename={() => setRenaming(menu.id)}
          onClose={() => setMenu(null)}
        />
      )}
      {hovered && hoveredSession && <SessionHoverCard session={hoveredSession} row={hovered.row} />}
    </section>
  );
}

/** Offered where the user is at work, and by folders that have no session yet. */
function newSessionIn(
  { key, agents, root }: SessionGroup,
  { selected, homeActive, onNewSession }: SessionListProps,
): (() => void) | undefined {
  const { groupBy } = getSessionViewPrefs();
  // Only when grouped by repository or workspace does a group stand for a folder; the pinned and
  // archived groups never do.
  const isFolder = (groupBy === "repository" || groupBy === "workspace") && key !== PINNED_GROUP_KEY;
  if (!onNewSession || !isFolder || key === ARCHIVED_GROUP_KEY) return undefined;
  const current = agents.find(({ id }) => id === selected);
  // A group with sessions gets the button only while its selected session is on the screen; an
  // empty one passes.
  if (agents.length > 0 && !(homeActive && current)) return undefined;
  // What runs in the cloud has no folder here.
  const [local] = [current, ...agents].filter(
    (session) => session && sessionEnvironment(session) === "local",
  );
  if (agents.length > 0 && !local && !root) return undefined;
  // An empty group without a root passes null on, leaving the choice of folder to the receiver.
  return () => onNewSession(local?.workspaceRoot || root || null);
}

/** A single open folder is no workspace: it changes with the active root. */
function onFoldersChange(listener: () => void): () => void {
  const stops = [onWorkspaceModelChanged(listener), onWorkspaceRootChanged(listener)];
  return () => {
    for (const stop of stops) stop();
  };
}

type Subscribe = (listener: () => void) => () => void;

/** For stores that are read anew at every drawing. The functions must stay the same. */
function useRedrawOn(...subscribes: Subscribe[]): void {
  // Counting up gives a new value each time; React would skip a drawing for an unchanged one.
  const [, redraw] = useState(0);
  // Keeps the functions of the first drawing, as the effect subscribes once. Others passed later
  // would be ignored.
  const all = useRef(subscribes);
  useEffect(() => {
    const stops = all.current.map((subscribe) => subscribe(() => redraw((count) => count + 1)));
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
}

/** Up and down lead through headings and rows. */
function moveByArrows(event: KeyboardEvent<HTMLElement>): void {
  // Any other key gives undefined and is left alone.
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step) return;
  // Found in document order, so headings and the rows of open groups follow each other as on the
  // screen.
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>("[aria-expanded], .sl-open")];
  const next = stops[stops.indexOf(event.target as HTMLElement) + step];
  // Above the first stop and below the last there is nothing to go to, and the key keeps its usual
  // effect, such as scrolling.
  if (!next) return;
  event.preventDefault();
  next.focus();
}
