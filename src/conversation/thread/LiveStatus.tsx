/*
 * Shows the line below a running turn with its label and time, and a notice when the agent has
 * been quiet for long. A clock draws it again each second, so the time and the length of the
 * silence grow even when no event comes in. Once the silence passes the threshold, the session's
 * liveness is looked into, and label, silence and liveness together decide on the notice.
 */
import { useEffect, useState } from "react";
import type { AgentSession } from "../../agents/types.ts";
import { Button } from "../../app/controls/Button.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { turnDurationText } from "./durations.ts";
import { lastPendingToolName, quietSince, STALL_THRESHOLD_MS, stallNotice } from "./stall.ts";
import type { ThreadModel } from "./threadModel.ts";
import { useSessionLiveness } from "./useSessionLiveness.ts";

interface Props {
  session: AgentSession;
  model: ThreadModel;
  /**
   * Without it the notice has no Stop button, even if the notice would allow stopping.
   */
  onCancel?: (() => void) | undefined;
}

/**
 * Date.now is passed uncalled, so React calls it for the first render only. The timer ends with
 * the component.
 */
function useEverySecond(): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return now;
}

/** Below a running turn: what the agent does, for how long, and whether it is still there. */
export function LiveStatus({ session, model, onCancel }: Props) {
  // A render that new events cause may come before the next tick.
  const now = Math.max(useEverySecond(), Date.now());
  const label = model.liveLabel || "Working";
  // Rests on the wording of the model's label: a label for waiting on the user has to begin with
  // "Waiting", or the silence is taken for the agent's.
  const awaitingUser = label.startsWith("Waiting");
  const quietMs = now - quietSince(session);
  // Liveness is asked for only after a long silence that isn't the user's to end, so a busy agent
  // causes no checks.
  const liveness = useSessionLiveness(session.sessionId, !awaitingUser && quietMs >= STALL_THRESHOLD_MS);
  const notice = stallNotice({
    liveness,
    quietMs,
    awaitingUser,
    runningCommand: model.runningCommand,
    pendingTool: lastPendingToolName(session.events),
    lastEventType: session.events.at(-1)?.type,
  });
  return (
    <>
      <div className="live-line">
        <span className="thread-pulse" />
        <span className="live-label">{label}</span>
        <span className="live-dots" aria-hidden="true">
          <i />
          <i />
          <i />
        </span>
        <span className="live-time">{turnDurationText(session, now)}</span>
      </div>
      {notice && (
        <div className={`stall-notice is-${notice.tone}`} role={notice.tone === "warn" ? "alert" : "status"}>
          <Icon name={notice.tone === "warn" ? "triangle-alert" : "history"} size={15} />
          <span>{notice.text}</span>
          {notice.canStop && onCancel && (
            <Button data-tip="Stop the agent" onClick={onCancel}>
              Stop
            </Button>
          )}
        </div>
      )}
    </>
  );
}
