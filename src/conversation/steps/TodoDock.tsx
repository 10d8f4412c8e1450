/*
 * Draws a bar with a progress ring, the task at hand and a count, which unfolds into the whole
 * list. Clearing stores a signature of the tasks rather than a flag, and the dock stays hidden for
 * as long as the card's tasks still give that signature.
 */
import { IconButton } from "../../app/controls/Button.tsx";
import { Codicon } from "../../app/icons/Codicon.tsx";
import type { TodosCard } from "../rows/types.ts";
import { useKeptState, useOpen } from "../state/keptState.tsx";
import { TodoLines } from "./TodoList.tsx";
import "./todos.css";

const RADIUS = 7;
/**
 * Circumference of the ring, about 43.98. The done arc is a dash of share × LENGTH: with 3 of 6
 * tasks done it is about 21.99, half the way round.
 */
const LENGTH = 2 * Math.PI * RADIUS;

/**
 * Takes the first name it finds: the item whose id is current, then current itself as a title,
 * then the first task in progress, then the first pending one. Ids are compared as strings, since
 * current is one.
 */
function currentTask({ items, done, total, current }: TodosCard): string {
  const titleOf = (status: string) => items.find((item) => item.status === status)?.title;
  const named = items.find((item) => String(item.id) === current)?.title ?? current;
  return (
    named ||
    titleOf("in_progress") ||
    titleOf("pending") ||
    (done >= total ? "All tasks complete" : "Working")
  );
}

/** The agent's task list, always in sight under the thread. Cleared, it comes back with other tasks. */
export function TodoDock({ card }: { card: TodosCard }) {
  const [open, toggle] = useOpen("todo dock", false);
  // Holds ids, or titles where there is no id, but no statuses. Progress on the same tasks
  // therefore leaves a cleared dock hidden, while an added, removed or reordered task brings it
  // back.
  const signature = card.items.map(({ id, title }) => id ?? title).join("|");
  const [cleared, setCleared] = useKeptState<string | null>("cleared todos", null);
  // Must stay below the hooks, which React needs to run in the same order at each render.
  if (cleared === signature) return null;
  // An empty list would give 0 / 0, and NaN is no valid dash length.
  const share = card.total > 0 ? card.done / card.total : 0;
  return (
    <section className="todo-dock" aria-label="Tasks">
      <div className="todo-dock-bar">
        <button
          type="button"
          className="todo-dock-head"
          data-tip={open ? "Collapse tasks" : "Show all tasks"}
          aria-expanded={open}
          onClick={toggle}
        >
          <svg className="todo-ring" viewBox="0 0 16 16" width={16} height={16} aria-hidden="true">
            <circle cx={8} cy={8} r={RADIUS} />
            <circle
              cx={8}
              cy={8}
              r={RADIUS}
              className="todo-ring-done"
              strokeDasharray={`${share * LENGTH} ${LENGTH}`}
              transform="rotate(-90 8 8)"
            />
          </svg>
          <span className="todo-dock-task">{currentTask(card)}</span>
          <span className="todo-list-count">
            ({card.done}/{card.total})
          </span>
          <Codicon name={open ? "chevron-down" : "chevron-right"} size={12} />
        </button>
        <IconButton icon="x" size={13} label="Clear all tasks" onClick={() => setCleared(signature)} />
      </div>
      {open && <TodoLines items={card.items} current={card.current} />}
    </section>
  );
}
