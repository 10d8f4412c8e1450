import { memo, useEffect, useMemo } from "react";
import { bringBackWorktree } from "../../agents/fleet/clearUp.ts";
import { sessionRoot } from "../../agents/fleet/requests.ts";
import type { AgentSession, SessionHead } from "../../agents/types.ts";
import { IconButton } from "../../app/controls/Button.tsx";
import { isFocusLost } from "../../app/lostFocus.ts";
import { showError, showToast } from "../../app/notices/notices.ts";
import { useLatest } from "../../app/popup/dismiss.ts";
import { useAwayHost } from "../../app/useHost.ts";
import type { AgentThreadProps } from "../../conversation/state/types.ts";
import { AgentThreadView } from "../../conversation/thread/AgentThreadView.tsx";
import { focusThread } from "../../conversation/thread/focusThread.ts";
import { baseName } from "../../lib/paths.ts";
import { findIssues, keepCompared, splitQueuedMessages, startSideChat } from "../operations/childSessions.ts";
import { exportChat } from "../operations/exportChat.ts";
import type { HomeHost } from "../operations/homeHost.ts";
import { startInCloud } from "../operations/inCloud.ts";
import { compactSession } from "../operations/sessionCommands.ts";
import { SavedTasksMenu } from "../tasks/SavedTasksMenu.tsx";

/** What opens in other parts of the window; a control shows only where there is such a part. */
export interface WindowTools
  extends Pick<AgentThreadProps, "onOpenTerminal" | "onOpenBrowser" | "onOpenMarketplace"> {
  /** A path without a root belongs to the open folder. `base`: the commit to compare it with. */
  onOpenFile?: (path: string, root?: string, base?: string) => void;
  /** In the folder where a session works. */
  onOpenChanges?: (folder: string) => void;
  /** Lets a cloud agent take on what the session is about. */
  onMoveToCloud?: (session: AgentSession) => void;
}

/** In place of what works in the session's folder, which isn't there while its computer isn't connected. */
const fromAfar = (host: string) => ({
  onRestore: undefined,
  onSetReverted: undefined,
  onOpenFile: (path: string) => {
    showToast(`${baseName(path)} is on ${host}. Connect to it to open the file.`);
  },
  onOpenChanges: undefined,
  onOpenTerminal: undefined,
  onFindIssues: undefined,
  onHandoff: undefined,
});

export interface SessionThreadProps {
  session: AgentSession;
  /** Must stay the same while the home is shown. */
  host: HomeHost;
  tools: WindowTools;
  /** The sessions that belong together with this one, where there is room for tabs. */
  tabs?: readonly SessionHead[] | undefined;
  /** Other models' results of the same prompt are there to choose from. */
  isCompared: boolean;
  /** Beside others: whether this one hides them. */
  tile?: "tiled" | "expanded" | undefined;
  onToggleExpanded(id: string): void;
}

/** One conversation, bound to the fleet. Drawn again only when its own session changes. */
export const SessionThread = memo(function SessionThread(props: SessionThreadProps) {
  const { session, host, tools, tabs, tile, onToggleExpanded } = props;
  const latest = useLatest(props);
  const { id } = session;
  const actions = useMemo(() => {
    const now = () => latest.current.session;
    const run = (work: Promise<unknown>) => void work.catch(showError);
    /** Whoever writes to an archived one goes on with it, and needs its folder after the agent is done. */
    const takeBack = () => now().archived && host.fleet.setArchived(id, false);
    const selectCopy = (copying: Promise<string | null>) =>
      run(copying.then((copy) => copy && host.select(copy)));
    return {
      onCancel: () => host.fleet.cancel(id),
      onFollowUp: (...message) => {
        takeBack();
        run(host.fleet.followUp(id, ...message));
      },
      onFollowUpWhenFree: (...message) => {
        takeBack();
        run(host.fleet.followUpWhenFree(id, ...message));
      },
      onConfigure: (choices) => host.fleet.configure(id, choices),
      onQueue: (...message) => {
        takeBack();
        host.fleet.enqueueFollowUp(id, ...message);
      },
      onReorderQueued: (from, to) => host.fleet.reorderQueued(id, from, to),
      onRemoveQueued: (index) => host.fleet.removeQueued(id, index),
      onSteerQueued: (index) => host.fleet.steerQueued(id, index),
      onMultitaskQueued: () => run(splitQueuedMessages(host, now())),
      onSideChat: (question) => run(openSideChat(host, now(), question)),
      onFindIssues: () => run(findIssues(host, now())),
      onKeepCompared: () => keepCompared(host, now()),
      onCompact: () => run(compactAndTell(host, id)),
      onRestore: (turn, eventCount) => run(host.fleet.restoreToTurn(id, turn, eventCount)),
      onForkAt: (turn, eventCount) => selectCopy(host.fleet.forkAtTurn(id, turn, eventCount)),
      onFork: () => selectCopy(host.fleet.fork(id)),
      onAnswerQuestion: (card, answers) => host.fleet.answerQuestion(id, card, answers),
      onSelectTab: (tab) => host.select(tab),
      onNewSubSession: () => host.startSubSession(now()),
      onRename: (name) => host.fleet.rename(id, name),
      onSetPinned: (on) => host.fleet.setPinned(id, on),
      onSetUnread: (on) => host.fleet.setUnread(id, on),
      onSetArchived: (on) => host.fleet.setArchived(id, on),
      onSetReviewed: (marks) => host.fleet.setReviewed(id, marks),
      onSetReverted: (marks) => host.fleet.setReverted(id, marks),
      // A session may work in another folder than the open one.
      onOpenFile: (path) => {
        const { worktree, workspaceRoot, checkpoints } = now();
        latest.current.tools.onOpenFile?.(
          path,
          worktree || workspaceRoot || undefined,
          checkpoints?.[0] ?? undefined,
        );
      },
      onOpenChanges: () => latest.current.tools.onOpenChanges?.(sessionRoot(now())),
      // The folder of an archived one was put away.
      onOpenTerminal:
        latest.current.tools.onOpenTerminal &&
        ((folder) => run(bringBackWorktree(now()).then(() => latest.current.tools.onOpenTerminal?.(folder)))),
      onInCloud: (task) => startInCloud(now(), task),
      onHandoff: latest.current.tools.onMoveToCloud && (() => latest.current.tools.onMoveToCloud?.(now())),
      onExport: () => run(exportAndShow(now(), latest.current.tools)),
    } satisfies Partial<AgentThreadProps>;
  }, [host, id, latest]);
  const { worktree, workspaceRoot, archived } = session;
  const awayHost = useAwayHost(workspaceRoot);
  const isAway = awayHost !== "";
  const replaced = useMemo(() => (awayHost ? fromAfar(awayHost) : {}), [awayHost]);
  useEffect(() => {
    if (!archived && !isAway) bringBackWorktree({ worktree, workspaceRoot }).catch(showError);
  }, [worktree, workspaceRoot, archived, isAway]);
  return (
    <AgentThreadView
      session={session}
      {...tools}
      {...actions}
      {...replaced}
      onKeepCompared={props.isCompared ? actions.onKeepCompared : undefined}
      tabs={tabs}
      activeTabId={id}
      headerTools={
        tile && (
          <TileControls
            isExpanded={tile === "expanded"}
            onToggle={() => onToggleExpanded(id)}
            onClose={() => host.close(id)}
          />
        )
      }
      footerTools={!isAway && <SavedTasksMenu root={session.worktree || session.workspaceRoot} />}
    />
  );
});

interface TileControlsProps {
  isExpanded: boolean;
  onToggle(): void;
  onClose(): void;
}

const TileControls = ({ isExpanded, onToggle, onClose }: TileControlsProps) => (
  <>
    <IconButton
      icon={isExpanded ? "minus" : "maximize"}
      label={isExpanded ? "Back to the tiled layout (⇧⌘↩)" : "Expand this tile (⇧⌘↩)"}
      onClick={onToggle}
    />
    <IconButton icon="x" label="Close this tile" onClick={onClose} />
  </>
);

/** Who brings no question along asks it there, unless they have begun to write elsewhere. */
async function openSideChat(host: HomeHost, session: AgentSession, question: string): Promise<void> {
  const pressed = document.activeElement;
  const id = await startSideChat(host, session, question);
  if (!question.trim() && (document.activeElement === pressed || isFocusLost())) focusThread(id);
}

async function compactAndTell(host: HomeHost, id: string): Promise<void> {
  const endNotice = showToast({ text: "Summarizing the conversation…", duration: 0 });
  const result = await compactSession(host, id).finally(endNotice);
  showToast(result);
}

async function exportAndShow(session: AgentSession, { onOpenFile }: WindowTools): Promise<void> {
  const path = await exportChat(session);
  if (onOpenFile) onOpenFile(path);
  else showToast(`The conversation was saved as ${path}.`);
}
