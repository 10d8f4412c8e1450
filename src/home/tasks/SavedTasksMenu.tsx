import { useEffect, useRef, useState } from "react";
import {
  addSavedTask,
  deleteSavedTask,
  listSavedTasks,
  type SavedTask,
  subscribeSavedTasks,
} from "../../agents/savedTasks.ts";
import { IconButton } from "../../app/controls/Button.tsx";
import { Spinner } from "../../app/controls/Spinner.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { MenuItem, MenuLine } from "../../app/menu/MenuRows.tsx";
import { showError } from "../../app/notices/notices.ts";
import { Popup } from "../../app/popup/Popup.tsx";
import { AddTaskDialog } from "./AddTaskDialog.tsx";
import { isAnyTaskRunning, isTaskRunning, onRunningTasksChanged, runTask } from "./runningTasks.ts";
import "./savedTasksMenu.css";

interface SavedTasksMenuProps {
  /** "" for the open folder. */
  root?: string | undefined;
  onRan?: (() => void) | undefined;
}

/** The user's commands, run in the folder of the session. */
export function SavedTasksMenu({ root = "", onRan }: SavedTasksMenuProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [shown, setShown] = useState<"menu" | "dialog" | null>(null);
  const close = () => setShown(null);
  const isRunning = useRunningTasks(root);
  const run = async (task: SavedTask) => {
    close();
    if (await runTask(task, root)) onRan?.();
  };
  return (
    <>
      <button
        ref={button}
        type="button"
        className="run-footer-item"
        data-tip="Run a saved task in this session"
        aria-haspopup="menu"
        aria-expanded={shown === "menu"}
        onClick={() => setShown(shown === "menu" ? null : "menu")}
      >
        {isRunning ? <Spinner size={11} /> : <Icon name="play" size={12} />}
        {isRunning ? "Running…" : "Tasks"}
      </button>
      {shown === "menu" && (
        <Popup anchor={button} onClose={close} role="menu" aria-label="Saved tasks" className="tasks-menu">
          <TaskRows root={root} onRun={(task) => void run(task)} />
          <MenuLine />
          <MenuItem icon="plus" label="Add Task…" onClick={() => setShown("dialog")} />
        </Popup>
      )}
      {shown === "dialog" && (
        <AddTaskDialog
          onClose={close}
          onCreate={async (task) => {
            await addSavedTask(task, root || undefined);
            close();
          }}
        />
      )}
    </>
  );
}

/** Draws again with every start and end. */
function useRunningTasks(root: string): boolean {
  const [, redraw] = useState(0);
  useEffect(() => onRunningTasksChanged(() => redraw((count) => count + 1)), []);
  return isAnyTaskRunning(root);
}

function TaskRows({ root, onRun }: { root: string; onRun(task: SavedTask): void }) {
  const tasks = useSavedTasks(root);
  if (tasks?.length === 0) return <p className="tasks-none">No tasks yet.</p>;
  return tasks?.map((task) => (
    <div key={`${task.scope} ${task.id}`} className="tasks-row">
      <button
        type="button"
        role="menuitem"
        className="menu-row"
        disabled={isTaskRunning(task, root)}
        onClick={() => onRun(task)}
      >
        <span className="menu-row-label">
          {task.name}
          <code>{task.command}</code>
        </span>
        <span className="menu-row-value">{task.scope}</span>
      </button>
      <IconButton
        icon="trash"
        size={13}
        label="Delete task"
        aria-description={task.name}
        onClick={() => void deleteSavedTask(task, root || undefined).catch(showError)}
      />
    </div>
  ));
}

/** undefined until they are read. */
function useSavedTasks(root: string): SavedTask[] | undefined {
  const [tasks, setTasks] = useState<SavedTask[]>();
  useEffect(() => {
    let isCurrent = true;
    const load = () =>
      void listSavedTasks(root || undefined).then((list) => {
        if (isCurrent) setTasks(list);
      });
    load();
    const stop = subscribeSavedTasks(load);
    return () => {
      isCurrent = false;
      stop();
    };
  }, [root]);
  return tasks;
}
