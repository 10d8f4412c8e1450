import { OutsideText } from "../../../conversation/answer/OutsideText.tsx";
import type { RunTask } from "../../../lib/agentTeam/records.ts";

/** What came of the task. While a new version is written that one is shown, and the last whole one until then. */
export function TaskResult({ task: { result, error, partial_result } }: { task: RunTask }) {
  const text = partial_result ? `${partial_result}▍` : result;
  return (
    <>
      {error && <p className="run-failed selectable">{error}</p>}
      {text && (
        <div className="selectable">
          <OutsideText text={text} streaming={Boolean(partial_result)} />
        </div>
      )}
    </>
  );
}
