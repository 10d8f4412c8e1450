/*
 * Loads the tasks split off from one parent and shows who has each, its status and its result or
 * error, with text still being written left out by setting partial_result to null.
 */
import { Tag } from "../../../app/controls/Tag.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import type { TeamMember } from "../../../lib/agentTeam/records.ts";
import { listSubtasks } from "../client.ts";
import { TASK_STATUS_WORDS, taskStateLook } from "./stages.ts";
import { TaskResult } from "./TaskResult.tsx";

/** The parts of a task that others do. */
export function SubtaskList({ parentId, team }: { parentId: string; team: readonly TeamMember[] }) {
  // The default stands in while data is undefined, so that looks the same as a task without parts:
  // nothing is drawn.
  const { data = [] } = useCloudQuery(["run-subtasks", parentId], () => listSubtasks(parentId));
  if (data.length === 0) return null;
  return (
    <ul className="run-parts">
      {data.map((task) => (
        <li key={task.id}>
          <p>
            <strong>{team.find(({ id }) => id === task.agent_id)?.name ?? "Team member"}</strong> {task.title}{" "}
            <Tag tone={taskStateLook(task)}>{TASK_STATUS_WORDS[task.status]}</Tag>
          </p>
          <TaskResult task={{ ...task, partial_result: null }} />
        </li>
      ))}
    </ul>
  );
}
