/*
 * Draws a task list in two layers: the bare lines, which the dock under the thread uses too, and a
 * foldable section with a done count around them. Both take their data from the same card and keep
 * no copy of it, so a new card is all that is needed to show progress.
 */
import { Codicon } from "../../app/icons/Codicon.tsx";
import type { TodoItem } from "../../lib/sessionEvents.ts";
import type { TodosCard } from "../rows/types.ts";
import { useOpen } from "../state/keptState.tsx";
import { Disclosure } from "./Disclosure.tsx";
import "./todos.css";

/**
 * Keyed by the status type, so a new status won't compile until it has a glyph here and a spoken
 * name below.
 */
const TODO_STATUS_GLYPHS: Record<TodoItem["status"], string> = {
  pending: "○",
  in_progress: "◐",
  completed: "●",
  failed: "✕",
};
const STATUS_NAMES: Record<TodoItem["status"], string> = {
  pending: "to do",
  in_progress: "in progress",
  completed: "done",
  failed: "failed",
};

/**
 * The glyph is read out by its status name, as the sign alone would mean little to a screen
 * reader.
 */
export function TodoLines({ items, current }: Pick<TodosCard, "items" | "current">) {
  return (
    <ul className="todo-lines">
      {items.map(({ id, title, status }, index) => {
        // The current task may be given by title or by id. A numeric id 3 matches the current "3"
        // only once it is made a string.
        const isCurrent = current !== undefined && (current === title || current === String(id));
        return (
          <li key={id ?? `${index} ${title}`} className={`is-${status} ${isCurrent ? "is-current" : ""}`}>
            <span role="img" aria-label={STATUS_NAMES[status]}>
              {TODO_STATUS_GLYPHS[status]}
            </span>
            {title}
          </li>
        );
      })}
    </ul>
  );
}

export function TodoList({ card }: { card: TodosCard }) {
  // Open at first, unlike the dock, which starts closed.
  const [open, toggle] = useOpen("todos", true);
  return (
    <section className="todo-list">
      <Disclosure open={open} onClick={toggle} className="todo-list-head">
        <Codicon name="checklist" size={14} />
        Todos
        <span className="todo-list-count">
          {card.done}/{card.total}
        </span>
      </Disclosure>
      {open && <TodoLines items={card.items} current={card.current} />}
    </section>
  );
}
