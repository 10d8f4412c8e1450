/*
 * Lets the user assign an agent to an open pull request, follow its state and stop it. The status
 * query repeats while the agent is queued or running, and its answer decides which controls
 * appear. When an active agent becomes inactive, the panel calls onWorkDone once so that the
 * parent can load what has changed.
 */
import { useEffect, useRef } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { LinkedText } from "../../../app/controls/LinkedText.tsx";
import { TextArea } from "../../../app/controls/TextField.tsx";
import { Icon } from "../../../app/icons/Icon.tsx";
import { useLatest } from "../../../app/popup/dismiss.ts";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { useDraft } from "../../../app/useDraft.ts";
import type { CorePullAgentStatus, CorePullRequest } from "../../../lib/hostedGit/records.ts";
import {
  assignCorePullAgent,
  getCorePullAgent,
  unassignCorePullAgent,
} from "../../../services/hostedGit/client.ts";

const POLL_MS = 4000;
/**
 * Keyed by plain strings because a state that isn't listed is shown under its own name.
 */
const LABELS: Record<string, string> = {
  queued: "Agent queued",
  running: "Agent working",
  succeeded: "Agent finished",
  failed: "Agent failed",
};
/**
 * Decides about polling, the stop button and the end of the work alike, so a new state in which
 * the agent still works belongs here.
 */
const isActive = ({ state }: CorePullAgentStatus) => state === "queued" || state === "running";

interface CorePullAgentPanelProps {
  repositoryId: string;
  pull: CorePullRequest;
  /** The agent is done, and may have pushed and commented. */
  onWorkDone(): void;
}

/** Hands the pull request to an agent, and shows how far that is. */
export function CorePullAgentPanel({ repositoryId, pull, onWorkDone }: CorePullAgentPanelProps) {
  const { number, source_branch } = pull;
  // refreshWhile yields the interval for an active agent and false otherwise, which ends the
  // polling.
  const { data, error, busy, act } = useCloudQuery(
    ["core-pull-agent", repositoryId, number],
    () => getCorePullAgent(repositoryId, number),
    { refreshWhile: (status) => isActive(status) && POLL_MS },
  );
  // Null means that the field is hidden, an empty string that it is open with nothing typed. The
  // two have to stay distinct.
  const [instruction, setInstruction] = useDraft<string | null>(
    `instruction for ${repositoryId} ${number}`,
    null,
  );
  const active = data !== undefined && isActive(data);
  // Remembers the previous value without causing a render. It starts as false, so an agent that
  // had already finished when the panel opened doesn't trigger onWorkDone.
  const wasActive = useRef(false);
  // Lets the effect call the newest callback without depending on it; the parent passes a new
  // function with each render.
  const workDone = useLatest(onWorkDone);
  // From queued to running, active stays true and nothing happens. From running to succeeded it
  // turns false while wasActive is still true, so the callback runs. Stopping the agent counts as
  // well, once its state is no longer active.
  useEffect(() => {
    if (wasActive.current && !active) workDone.current();
    wasActive.current = active;
  }, [active, workDone]);

  // Blank text is sent as null, the same as a hidden field. The field is cleared and hidden only
  // when act reports success, so a failed request keeps the instruction.
  const ask = async () => {
    const wish = instruction?.trim() || null;
    if (await act(() => assignCorePullAgent(repositoryId, number, wish))) setInstruction(null);
  };
  const state = data?.state;
  return (
    <section className="core-section" aria-label="Agent">
      <h3>Agent</h3>
      {state && (
        <p className="core-chips" role="status">
          <span>
            <Icon name={state === "failed" ? "triangle-alert" : "sparkles"} size={12} />
            {LABELS[state] ?? state}
          </span>
        </p>
      )}
      <SuiteError text={error} />
      {data?.summary && (
        <p className="suite-text selectable">
          <LinkedText own text={data.summary} />
        </p>
      )}
      {pull.state !== "open" ? (
        <p className="suite-hint">An agent can only work on an open pull request.</p>
      ) : active ? (
        <div className="suite-bar">
          <p>It is reading the review and pushing to {source_branch}.</p>
          <Button disabled={busy} onClick={() => void act(() => unassignCorePullAgent(repositoryId, number))}>
            Stop the agent
          </Button>
        </div>
      ) : (
        <>
          <p className="suite-hint">
            Hand this pull request to an agent. It reads the review comments, works on {source_branch}, and
            pushes its follow-up commits back to the same branch.
          </p>
          {instruction !== null && (
            <TextArea
              autoFocus
              rows={2}
              aria-label="Instruction"
              placeholder="Anything to add beyond the review? (optional)"
              value={instruction}
              onChange={({ target }) => setInstruction(target.value)}
            />
          )}
          <div className="suite-bar">
            <Button icon="sparkles" disabled={busy} onClick={() => void ask()}>
              {state ? "Run the agent again" : "Ask an agent"}
            </Button>
            {instruction === null && (
              <Button variant="quiet" disabled={busy} onClick={() => setInstruction("")}>
                Add an instruction
              </Button>
            )}
          </div>
        </>
      )}
    </section>
  );
}
