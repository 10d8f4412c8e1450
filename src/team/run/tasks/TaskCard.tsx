/*
 * Draws one task as a card whose head is a button and whose body exists only while the card is
 * open. The open state and the task itself belong to the parent; clicks and finished reviews are
 * passed up, and the new state comes back through the props. The task's status and phase decide
 * which parts the body has.
 */
import { Button } from "../../../app/controls/Button.tsx";
import { Tag } from "../../../app/controls/Tag.tsx";
import { useMark } from "../../../app/suite/useMark.ts";
import { useAction } from "../../../app/useAction.ts";
import type { RunTask, TeamMember } from "../../../lib/agentTeam/records.ts";
import { formatBudgetAmount } from "../figures.ts";
import { SubtaskList } from "./SubtaskList.tsx";
import { TASK_STATUS_WORDS, taskStateLook } from "./stages.ts";
import { TaskResult } from "./TaskResult.tsx";
import { TaskReviewForm } from "./TaskReviewForm.tsx";
import { TaskTimeline } from "./TaskTimeline.tsx";

interface TaskCardProps {
  task: RunTask;
  team: readonly TeamMember[];
  isOpen: boolean;
  onToggle(): void;
  /**
   * Called once a review is stored. MemberTasks passes the query's reload, so the card gets its
   * new status from the list.
   */
  onReviewed(): Promise<void>;
  /** Hands it off once more. */
  onRepeat(): Promise<unknown>;
}

export function TaskCard({ task, team, isOpen, onToggle, onReviewed, onRepeat }: TaskCardProps) {
  // A missing team cost counts as 0. The team's amount is shown only when it exceeds the task's
  // own: 0.4 and 0.4 give one figure, 0.4 and 1.1 give both.
  const {
    title,
    status,
    revisions,
    cost_usd,
    team_cost_usd = 0,
    phase,
    review_note,
    instructions,
    can_repeat,
    result,
    error,
    partial_result,
  } = task;
  // Subtasks are mounted with the open body, so closed cards in a long list don't ask for theirs.
  // The last review note is hidden during in_review, when the form for the next one is there
  // instead.
  return (
    <article {...useMark<HTMLElement>(task.id)} className="run-card">
      <button type="button" className="run-open" aria-expanded={isOpen} onClick={onToggle}>
        <strong>{title}</strong>
        {revisions > 0 && <small>revision {revisions}</small>}
        {cost_usd > 0 && <small>{formatBudgetAmount(cost_usd)}</small>}
        {team_cost_usd > cost_usd && <small>team {formatBudgetAmount(team_cost_usd)}</small>}
        <Tag tone={taskStateLook(task)}>{TASK_STATUS_WORDS[status]}</Tag>
      </button>
      {isOpen && (
        <div className="run-card-body">
          <TaskTimeline task={task} />
          <TaskResult task={task} />
          {!result && !error && !partial_result && <p className="suite-hint">Working on it…</p>}
          {instructions && <p className="run-instructions selectable">{instructions}</p>}
          {can_repeat && <RepeatButton onRepeat={onRepeat} />}
          {(status === "delegated" || phase === "synthesis") && (
            <SubtaskList parentId={task.id} team={team} />
          )}
          {review_note && status !== "in_review" && <p className="suite-hint">Reviewer: {review_note}</p>}
          {status === "in_review" && <TaskReviewForm task={task} onDone={onReviewed} />}
        </div>
      )}
    </article>
  );
}

/**
 * Has its own useAction, so its busy flag is separate from that of the review form.
 */
function RepeatButton({ onRepeat }: Pick<TaskCardProps, "onRepeat">) {
  const { busy, run } = useAction();
  return (
    <div className="suite-bar">
      <Button busy={busy} onClick={() => void run(onRepeat)}>
        Start again
      </Button>
    </div>
  );
}
