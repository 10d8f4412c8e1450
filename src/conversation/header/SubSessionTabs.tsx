/*
 * Draws the row of tabs for a session and its siblings, followed by buttons for a new sub-session
 * and a side chat. It holds no state: the active tab comes in through the props, with the session
 * itself as fallback, and a press only reports the tab's id to the owner.
 */
import type { AgentStatus, SessionHead } from "../../agents/types.ts";
import { IconButton } from "../../app/controls/Button.tsx";
import type { AgentThreadProps } from "../state/types.ts";

/**
 * A status without an entry gets no extra class, so its dot keeps the plain look.
 */
const statusDotClass = (status: AgentStatus): string =>
  ({ starting: "aw-dot-run", running: "aw-dot-run", completed: "aw-dot-ok", failed: "aw-dot-fail" })[
    status
  ] ?? "";

/**
 * A name of its own comes first. Otherwise the first tab takes the session's title and the others
 * are numbered by position, so the third tab, at index 2, reads "Sub-session 2".
 */
const tabLabel = ({ name, title }: SessionHead, index: number) =>
  name || (index === 0 ? title : `Sub-session ${index}`);

/** The session and those that share its worktree. */
export function SubSessionTabs(props: AgentThreadProps) {
  const { session, tabs, activeTabId = session.id, onSelectTab, onNewSubSession, onSideChat } = props;
  // One tab alone offers no choice, so the row then stays only if a new sub-session can be
  // started. A side chat handler by itself doesn't keep it.
  if (!tabs || (tabs.length < 2 && !onNewSubSession)) return null;
  return (
    <nav className="thread-tabs" aria-label="Sub-sessions">
      {tabs.length > 1 &&
        tabs.map((tab, index) => (
          <button
            key={tab.id}
            type="button"
            className={`thread-tab ${tab.id === activeTabId ? "is-active" : ""}`}
            aria-current={tab.id === activeTabId}
            data-tip={tab.displayGoal || tab.goal}
            onClick={() => onSelectTab?.(tab.id)}
          >
            <span className={`thread-dot ${statusDotClass(tab.status)}`} />
            <span className="thread-tab-label">{tabLabel(tab, index)}</span>
          </button>
        ))}
      {onNewSubSession && (
        <IconButton
          icon="plus"
          size={14}
          label="New sub-session sharing this worktree"
          onClick={onNewSubSession}
        />
      )}
      {onSideChat && (
        <button
          type="button"
          className="thread-tab"
          data-tip="Side chat: ask about this conversation without interrupting it (/side). Mention it back here with @chats:Side"
          onClick={() => onSideChat("")}
        >
          Side
        </button>
      )}
    </nav>
  );
}
