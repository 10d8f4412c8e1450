/*
 * Shows the operator's current run in a small window and passes the user's decisions back to it.
 * The service pushes states in, and the whole view is derived from the newest one; a button only
 * calls the service and the display changes when the next state arrives. A waiting step offers
 * Allow and Skip, an active run can be stopped, and an ended one can only be closed.
 */
import { useEffect, useState } from "react";
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import { Icon } from "../../../app/icons/Icon.tsx";
import type { OperatorState } from "../../../lib/bridgeTypes.ts";
import {
  closeOperatorHud,
  isOperatorActive,
  operatorDecide,
  operatorStatusText,
  subscribeOperatorState,
} from "../../../services/operator.ts";
import "./operatorHud.css";

/** The small window above all others while the assistant works on the computer. */
export function OperatorHud() {
  const [state, setState] = useState<OperatorState | null>(null);
  // The subscription's return value serves as the effect's cleanup, so it must stay the function
  // that unsubscribes.
  useEffect(() => subscribeOperatorState(setState), []);
  if (!state) return null;
  const { status, task, step, current, message } = state;
  // Decides between Stop and Close: an active run has no Close button, so it cannot be dismissed
  // here while it still works.
  const isActive = isOperatorActive(state);
  return (
    <div className="hud window-drag" role="status">
      <header>
        <Icon name="sparkles" size={15} />
        <strong>VARO</strong>
        {isActive ? (
          <small>step {step} · ⌘⇧Esc to stop</small>
        ) : (
          <IconButton icon="x" label="Close" size={14} onClick={closeOperatorHud} />
        )}
      </header>
      <p className="hud-task">{task}</p>
      <p className="hud-status">
        <strong>{operatorStatusText(state)}</strong>
        {status === "waiting" && current && <> · {current.text}</>}
      </p>
      {status === "waiting" && current && (
        <p className={`hud-text ${current.risky ? "is-risky" : ""}`}>
          {current.risky && "This may send, delete or submit something. "}
          {current.why}
        </p>
      )}
      {!isActive && message && <p className="hud-text">{message}</p>}
      {isActive && (
        <footer>
          {status === "waiting" && current && (
            <>
              <Button variant="primary" onClick={() => operatorDecide("approve")}>
                Allow
              </Button>
              <Button onClick={() => operatorDecide("skip")}>Skip</Button>
            </>
          )}
          <Button onClick={() => operatorDecide("stop")}>Stop</Button>
        </footer>
      )}
    </div>
  );
}
