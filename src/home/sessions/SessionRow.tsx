/*
 * Draws one line of the session list: a lead icon, the part that opens the session, and an archive
 * button, or a text field while the session is being renamed. The row changes nothing itself;
 * clicks, drags and pointer moves go out through the shared actions object together with the
 * session's id. Which details appear depends on the display props and on what is known of the
 * checkout. The name field holds its own text and reports once, when editing ends.
 */
import { memo, useEffect, useRef } from "react";
import { sessionDisplayTitle } from "../../agents/session/record.ts";
import type { ListedSession } from "../../agents/types.ts";
import { IconButton } from "../../app/controls/Button.tsx";
import { Icon, type IconName } from "../../app/icons/Icon.tsx";
import { SESSION_DRAG_TYPE } from "../../services/dragAndDrop/index.ts";
import type { RepoStatus } from "../../services/repos/index.ts";
import { sessionStatusDot } from "./activity.ts";
import { countSessionDiff } from "./changes.ts";
import {
  GIT_BADGE_ICONS,
  gitBadgeTooltip,
  type PullRequestStatus,
  sessionEnvironment,
  sessionGitBadge,
} from "./checkout.ts";
import { machineLabel, rootFolderName } from "./labels.ts";

/**
 * Each action takes the session's id, so one object can serve all rows. It should keep its
 * identity between renders: the memo around SessionRow compares props by identity, and a fresh
 * object would redraw each row.
 */
export interface SessionRowActions {
  select(id: string): void;
  setPinned(id: string, on: boolean): void;
  setArchived(id: string, on: boolean): void;
  openMenu(id: string, at: { x: number; y: number }): void;
  /** No text: the name stays. */
  endRename(id: string, text?: string): void;
  /** null: the pointer has left. */
  hover(id: string, row: Element | null): void;
}

interface SessionRowProps {
  session: ListedSession;
  isActive: boolean;
  isUnread: boolean;
  isRenaming: boolean;
  /** Reached with the Tab key; the arrow keys lead to the others. */
  isTabStop: boolean;
  /**
   * Names of the chips to show: "workspace", "branch" or "machine". Other names have no effect on
   * the chips.
   */
  display: readonly string[];
  /**
   * "unreviewed" leaves out files marked as reviewed, "off" skips the counting altogether.
   * Reverted files count in neither mode.
   */
  diffStat: "total" | "unreviewed" | "off";
  /** "" when it isn't shown. */
  age: string;
  /**
   * Without it the row has neither a branch chip nor a git badge.
   */
  repo: RepoStatus | undefined;
  pullRequest: PullRequestStatus | undefined;
  actions: SessionRowActions;
}

/** Drawn again only when something of its own has changed: the list itself changes with every token. */
export const SessionRow = memo(function SessionRow(props: SessionRowProps) {
  const { session, isActive, isUnread, isRenaming, actions } = props;
  const { id, pinned = false, archived = false, done = false } = session;
  const isCloud = sessionEnvironment(session) === "cloud";
  // States that don't apply are false and get filtered out: an active, unread session that isn't
  // done ends up with "sl-row is-active is-unread".
  const states = [isActive && "is-active", done && "is-done", isUnread && "is-unread"];
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button inside it opens the session
    <div
      className={["sl-row", ...states.filter(Boolean)].join(" ")}
      draggable={!isCloud && !isRenaming}
      onDragStart={({ dataTransfer }) => {
        // Only the id travels with the drag, so a drop target has to look the session up. Cloud
        // sessions and rows being renamed can't be dragged.
        dataTransfer.setData(SESSION_DRAG_TYPE, id);
        dataTransfer.effectAllowed = "link";
        // Ends the hover as soon as the drag starts, without waiting for the pointer to leave the
        // row.
        actions.hover(id, null);
      }}
      onContextMenu={(event) => {
        // Keeps the browser's own menu away. The position passed on is relative to the viewport.
        event.preventDefault();
        actions.openMenu(id, { x: event.clientX, y: event.clientY });
      }}
      onPointerEnter={(event) => actions.hover(id, event.currentTarget)}
      onPointerLeave={() => actions.hover(id, null)}
    >
      {isActive ? (
        <IconButton
          icon="pin"
          size={12}
          label={pinned ? "Unpin session" : "Pin session"}
          className={`sl-lead ${pinned ? "is-on" : ""}`}
          tabIndex={-1}
          onClick={() => actions.setPinned(id, !pinned)}
        />
      ) : (
        <StatusDot session={session} />
      )}
      {isRenaming ? (
        <NameField session={session} onDone={(text) => actions.endRename(id, text)} />
      ) : (
        <>
          <RowBody {...props} />
          <IconButton
            icon="archive"
            size={13}
            label={archived ? "Unarchive session" : "Archive session"}
            className={`sl-archive ${archived ? "is-on" : ""}`}
            tabIndex={-1}
            onClick={() => actions.setArchived(id, !archived)}
          />
        </>
      )}
    </div>
  );
});

/**
 * The title serves twice: as the tooltip of the outer element and as the accessible name of the
 * dot, which has no text. An active row shows the pin button in this place instead.
 */
function StatusDot({ session }: { session: ListedSession }) {
  const { state, title } = sessionStatusDot(session);
  return (
    <span className="sl-lead" data-tip={title}>
      <span className={`sl-dot ${state}`} role="img" aria-label={title} />
    </span>
  );
}

/** The part that opens the session. */
function RowBody(props: SessionRowProps) {
  const { session, isActive, isTabStop, display, diffStat, age, repo, pullRequest, actions } = props;
  // null means that counting is off; a total of zero is hidden further down as well. With 3 added
  // and 0 deleted lines the row shows "+3 −0".
  const counts = diffStat === "off" ? null : countSessionDiff(session, diffStat);
  // The badge is worked out from the session, while its tooltip needs the repo prop, so it is
  // drawn only when both are there.
  const badge = sessionGitBadge(session);
  return (
    <button
      type="button"
      className="sl-open"
      aria-current={isActive}
      tabIndex={isTabStop ? 0 : -1}
      onClick={() => actions.select(session.id)}
    >
      <span className="sl-text">
        <span className="sl-title">
          <span>{sessionDisplayTitle(session)}</span>
          {session.pinned && !isActive && <Icon name="pin" size={11} />}
        </span>
        <Chips session={session} display={display} branch={repo?.branch} />
      </span>
      {counts !== null && counts.add + counts.del > 0 && (
        <span className="sl-counts">
          <ins>+{counts.add}</ins> <del>−{counts.del}</del>
        </span>
      )}
      {sessionEnvironment(session) === "cloud" && (
        <span className="sl-badge" data-tip="Cloud session — runs on a remote machine">
          <Icon name="cloud" size={13} />
        </span>
      )}
      {badge && repo && (
        <span className={`sl-badge is-${badge}`} data-tip={gitBadgeTooltip(badge, repo, pullRequest)}>
          <Icon name={GIT_BADGE_ICONS[badge]} size={12} />
        </span>
      )}
      {age && <span className="sl-age">{age}</span>}
    </button>
  );
}

interface ChipsProps {
  session: ListedSession;
  display: readonly string[];
  branch: string | undefined;
}

/**
 * The order of the chips is fixed by the array here, not by the order in display. A session
 * without a folder name still gets a workspace chip, "Primary".
 */
function Chips({ session, display, branch }: ChipsProps) {
  const chips: [name: string, icon: IconName, text: string | undefined][] = [
    ["workspace", "folder", rootFolderName(session) || "Primary"],
    ["branch", "git-branch", branch],
    ["machine", "server", machineLabel(session)],
  ];
  // A chip needs both a text and its name in display. With ["workspace", "branch"] and no known
  // branch, only the workspace chip is left.
  const shown = chips.filter(([name, , text]) => text && display.includes(name));
  if (shown.length === 0) return null;
  return (
    <span className="sl-chips">
      {shown.map(([name, icon, text]) => (
        <span key={name}>
          <Icon name={icon} size={11} />
          <span>{text}</span>
        </span>
      ))}
    </span>
  );
}

interface NameFieldProps {
  session: ListedSession;
  onDone(text?: string): void;
}

/**
 * The input is uncontrolled: it starts with the present title, and its text is read only when
 * editing ends by Enter or by losing focus.
 */
function NameField({ session, onDone }: NameFieldProps) {
  const field = useRef<HTMLInputElement>(null);
  // A ref rather than state, since a blur that follows at once must see the new value without
  // waiting for a render.
  const isOver = useRef(false);
  useEffect(() => {
    field.current?.focus();
    field.current?.select();
  }, []);
  // Enter leads to onDone with the text; when the row then removes the field, the blur that may
  // follow is ignored. After Escape the same guard keeps that blur from saving the text the user
  // has just given up.
  const end = (text?: string) => {
    // Taking the field away also takes its focus.
    if (!isOver.current) onDone(text);
    isOver.current = true;
  };
  return (
    <input
      ref={field}
      className="sl-name"
      aria-label="Name of the session"
      defaultValue={sessionDisplayTitle(session)}
      onBlur={(event) => end(event.currentTarget.value)}
      onKeyDown={(event) => {
        // Typing in the field must not reach key handlers of the elements around it, such as those
        // that move through a list.
        event.stopPropagation();
        if (event.key === "Enter") end(event.currentTarget.value);
        if (event.key === "Escape") end();
      }}
    />
  );
}
