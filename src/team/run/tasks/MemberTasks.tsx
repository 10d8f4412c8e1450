/*
 * Shows everything about handing work to one team member: settings and connectors, a form for a
 * new task, and the list of earlier tasks. The list comes from one query keyed by the member's id.
 * Handing off and repeating run through that query's act, and a finished review calls its reload,
 * so the cards follow from the list and keep no copy of it. The error line shows the task query's
 * error first and the team's only if there is none.
 */
import { useState } from "react";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { SuiteView } from "../../../app/suite/SuiteView.tsx";
import { type CloudQuery, useCloudQuery } from "../../../app/useCloudQuery.ts";
import type { TeamMember } from "../../../lib/agentTeam/records.ts";
import { handOffTask, listRunTasks, repeatTask } from "../client.ts";
import { ConnectorSettings } from "../connectors/ConnectorSettings.tsx";
import { MemberSettings } from "../members/MemberSettings.tsx";
import { HandOffForm } from "./HandOffForm.tsx";
import { countActiveTasks, TASK_POLL_MS } from "./stages.ts";
import { TaskCard } from "./TaskCard.tsx";

interface MemberTasksProps {
  member: TeamMember;
  team: CloudQuery<TeamMember[]>;
  onBack(): void;
  onChat(): void;
}

export function MemberTasks({ member, team, onBack, onChat }: MemberTasksProps) {
  const tasks = useCloudQuery(["run-tasks", member.id], () => listRunTasks(member.id), {
    // With one running task this is 1 > 0 && 5000, so 5000; with tasks that are all done or in
    // review it is false.
    refreshWhile: (list) => countActiveTasks(list) > 0 && TASK_POLL_MS,
  });
  // One id, so at most one card is open. Repeating a task puts the new task's id here, which
  // closes the old card.
  const [opened, setOpened] = useState<string | null>(null);
  const colleagues = team.data ?? [];
  return (
    <SuiteView className="run-column" aria-label={`Tasks for ${member.name}`}>
      <MemberSettings member={member} team={colleagues} act={team.act} onBack={onBack} onChat={onChat} />
      <ConnectorSettings member={member} />
      <HandOffForm
        memberId={member.id}
        onHandOff={(title, instructions) => tasks.act(() => handOffTask(member.id, title, instructions))}
      />
      <SuiteError text={tasks.error ?? team.error} />
      <ul className="run-list">
        {tasks.data?.map((task) => (
          <li key={task.id}>
            <TaskCard
              task={task}
              team={colleagues}
              isOpen={task.id === opened}
              onToggle={() => setOpened(task.id === opened ? null : task.id)}
              onReviewed={tasks.reload}
              onRepeat={() => tasks.act(async () => setOpened((await repeatTask(task.id)).id))}
            />
          </li>
        ))}
      </ul>
    </SuiteView>
  );
}
