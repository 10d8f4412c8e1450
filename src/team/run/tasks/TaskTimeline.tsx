import type { RunTask } from "../../../lib/agentTeam/records.ts";
import { TASK_STAGE_LABELS } from "./stages.ts";

const clock = new Intl.DateTimeFormat([], { hour: "2-digit", minute: "2-digit" });

/** How far the task has come; the last stage is the present one. */
export const TaskTimeline = ({ task: { progress } }: { task: RunTask }) =>
  progress.length > 0 && (
    <ol className="run-timeline">
      {progress.map(({ at, stage, note }) => (
        <li key={`${at} ${stage}`} data-stage={stage}>
          <time dateTime={at}>{clock.format(new Date(at))}</time> {TASK_STAGE_LABELS[stage] ?? stage}
          {note && ` · ${note}`}
        </li>
      ))}
    </ol>
  );
