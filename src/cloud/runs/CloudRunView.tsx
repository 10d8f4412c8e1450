/*
 * Shows one cloud run as an agent thread and keeps it current while the run is at work. The record
 * comes from a query that polls, the steps from a live stream; `useSteps` settles which of the two
 * lists is further along. A reader that lives as long as the component folds the steps into
 * events, and `cloudRunToAgent` joins these with the record into the session that the thread
 * draws. Stopping, resuming and moving the run here go through `act` of the same query, while a
 * follow-up reports its failure to the thread.
 */
import { useEffect, useMemo, useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { Spinner } from "../../app/controls/Spinner.tsx";
import { saveBeforeGit } from "../../app/documents/saveBeforeGit.ts";
import { showToast } from "../../app/notices/notices.ts";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { failureNote } from "../../app/work/failureNote.ts";
import { PlainMarkdown } from "../../conversation/answer/plainMarkdown.ts";
import { AgentThreadView } from "../../conversation/thread/AgentThreadView.tsx";
import type { CloudRunRecord, CloudRunStep } from "../../lib/cloudRuns/records.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { baseName } from "../../lib/paths.ts";
import {
  checkoutCloudBranch,
  cloudRunOrigin,
  formatRunDuration,
  getCloudSession,
  getSettledCloudSession,
  hasCloudToken,
  isRunActive,
  missingOnBranch,
  resumeCloudSession,
  sendCloudFollowUp,
  stopCloudSandbox,
  streamCloudSessionEvents,
} from "../../services/cloudRuns/index.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { getWorkspaceRoot } from "../../services/workspace/index.ts";
import { createRunReader } from "./runEvents.ts";
import { cloudRunToAgent } from "./runSession.ts";
import "./cloudRunView.css";

const POLL_MS = 3000;
/**
 * One shared empty list keeps its identity between renders, so the effect that depends on
 * `recorded` doesn't run again while a run has no steps.
 */
const NO_STEPS: readonly CloudRunStep[] = [];

/** One cloud run as a conversation. Another run needs another instance. */
export function CloudRunView({ runId }: { runId: string }) {
  const {
    data: run,
    error,
    busy,
    act,
    reload,
  } = useCloudQuery(["runs", runId], () => getCloudSession(runId), {
    // Gives 3000 while the run is at work and false afterwards, which ends the polling.
    refreshWhile: (record) => isAtWork(record) && POLL_MS,
  });
  const steps = useSteps(runId, run);
  // State keeps the same reader through all renders. It remembers the steps it has read and the
  // first `runId`, so a changed prop alone would not give a new one.
  const [readSteps] = useState(() => createRunReader(runId));
  const session = useMemo(() => run && cloudRunToAgent(run, steps, readSteps), [run, steps, readSteps]);

  // The early returns stand below the hooks because React needs the same hooks in the same order
  // on each render.
  if (!hasCloudToken()) return <EmptyState icon="cloud" title="Sign in to follow cloud runs." />;
  if (!run || !session) {
    return busy ? (
      <p className="cloud-run-loading" role="status">
        <Spinner /> Loading run…
      </p>
    ) : (
      <EmptyState icon="cloud" title="That run is no longer available.">
        {error}
      </EmptyState>
    );
  }
  const does = (action: () => Promise<void>) => () => void act(action);
  // Only an explicit false counts: a record without `mine` is treated as the user's own.
  const isTeammates = run.mine === false;
  return (
    <div className="cloud-run">
      {error && (
        <div className="cloud-run-error" role="alert">
          <p>{error}</p>
          <IconButton icon="x" size={13} label="Dismiss" onClick={does(reload)} />
        </div>
      )}
      <PlainMarkdown value={isTeammates || run.caused === true}>
        <AgentThreadView
          session={session}
          onCancel={isTeammates ? undefined : does(() => stopCloudSandbox(runId))}
          onFollowUp={async (text, images) => {
            // Thrown to the thread that called, not passed through `act`, and before anything is
            // sent.
            if (images?.length) throw new Error("A cloud agent can't see images. Send it the words alone.");
            await sendCloudFollowUp(runId, text);
            // Polling and the stream depend on the record, so it's read again to learn whether the
            // follow-up has put the run back to work.
            await reload();
          }}
          cloud={{
            ...threadInfoOf(run),
            onResume: isTeammates ? undefined : does(() => resumeCloudSession(runId)),
            onMoveLocal: does(() => continueHere(runId)),
          }}
        />
      </PlainMarkdown>
    </div>
  );
}

/** A stopped run still brings away what it has. */
const isAtWork = (run: CloudRunRecord) => isRunActive(run) || run.ending === true;

/**
 * Brings the run's branch into the local workspace: saves open documents, waits for the settled
 * record, then checks the branch out. If saving answers false, it ends without a toast or an
 * error.
 */
async function continueHere(runId: string): Promise<void> {
  if (!(await saveBeforeGit(getWorkspaceRoot()))) return;
  const run = await getSettledCloudSession(runId);
  const missing = missingOnBranch(run);
  // A failed checkout is told again with its advice and with what the branch lacks, one per line;
  // empty parts leave no blank line.
  const branch = await checkoutCloudBranch(run).catch((error: unknown) => {
    const { text, advice } = failureNote(messageOf(error));
    throw new Error([text, advice, missing].filter(Boolean).join("\n"));
  });
  notifyWorkspaceChanged();
  showToast(
    `The run's branch “${branch}” is checked out in ${baseName(getWorkspaceRoot())}. ${missing}`.trim(),
  );
}

function threadInfoOf(run: CloudRunRecord) {
  const { video_url, screenshots, demo_url } = run.artifacts ?? {};
  return {
    branch: run.branch ?? "",
    prUrl: run.pr_url,
    onOpenPullRequest: (url: string) => void openExternalUrl(url),
    costUsd: run.cost_usd,
    duration: formatRunDuration(run),
    origin: cloudRunOrigin(run),
    videoUrl: video_url,
    screenshots,
    demoUrl: demo_url,
    sessionId: run.id,
    live: isAtWork(run),
    mayShare: run.mine !== false,
  };
}

/** The run's steps as they come. A run that goes on again adds to its former steps; the record brings what was missed. */
function useSteps(runId: string, run: CloudRunRecord | undefined): readonly CloudRunStep[] {
  // Grows with the stream, and is raised to the record's list once the run is no longer at work.
  const [streamed, setStreamed] = useState(NO_STEPS);
  const recorded = run?.steps ?? NO_STEPS;
  const isActive = run !== undefined && isAtWork(run);
  useEffect(() => {
    // What the stream call returns is the effect's cleanup, run when the work ends or the view
    // goes. The updater form appends to the newest list, as this callback outlives the render that
    // made it.
    if (isActive) return streamCloudSessionEvents(runId, (step) => setStreamed((now) => [...now, step]));
  }, [runId, isActive]);
  useEffect(() => {
    // With 3 steps streamed and 5 recorded, the 5 become the base to which a resumed run adds.
    // Without this, new steps would follow the shorter list.
    if (!isActive) setStreamed((now) => (now.length < recorded.length ? recorded : now));
  }, [isActive, recorded]);
  // The longer list wins also while the run is at work; at equal length the streamed one stays.
  return streamed.length < recorded.length ? recorded : streamed;
}
