import type { OperatorState } from "../../../lib/bridgeTypes.ts";
import { operatorStatusText } from "../../../services/operator.ts";

const MOST_SHOWN = 12;

/** How far the run has come, and what it did last. */
export function OperatorLog({ state }: { state: OperatorState }) {
  const { message, log } = state;
  const start = Math.max(0, log.length - MOST_SHOWN);
  return (
    <section className="operator-log selectable" aria-label="Progress" aria-live="polite">
      <strong>{operatorStatusText(state)}</strong>
      {message && <p className="suite-text">{message}</p>}
      <ol start={start + 1}>
        {log.slice(start).map(({ text, outcome, why }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the number of the entry in the whole log
          <li key={start + index}>
            {text}{" "}
            <small className="suite-hint">
              — {outcome}
              {why && ` · ${why}`}
            </small>
          </li>
        ))}
      </ol>
    </section>
  );
}
