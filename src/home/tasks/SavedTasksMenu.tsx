/*
 * Puts a button into the footer that opens a menu of saved tasks, and from there a dialog to add
 * one or a view of a task's output. One state value says which of these is open, so two are never
 * shown together. Choosing an idle task closes the menu and starts it through runTask, which can
 * later bring up the output. Whether a task runs isn't stored here but looked up in the command
 * runs on each render. The list of tasks is read while the menu is open and again on each change
 * the store announces.
 */
import { useEffect, useRef, useState } from "react";
import {
  addSavedTask,
  deleteSavedTask,
  listSavedTasks,
  type SavedTask,
  subscribeSavedTasks,
} from "../../agents/savedTasks.ts";
import { IconButton } from "../../app/controls/Button.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { Spinner } from "../../app/controls/Spinner.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { MenuItem, MenuLine } from "../../app/menu/MenuRows.tsx";
import { showError, showUndo } from "../../app/notices/notices.ts";
import { Popup } from "../../app/popup/Popup.tsx";
import { useStored } from "../../app/useStored.ts";
import { CommandRunView } from "../../conversation/steps/CommandRunView.tsx";
import { getCommandRuns, onCommandRunsChanged } from "../../services/userCommands.ts";
import { AddTaskDialog } from "./AddTaskDialog.tsx";
import { isAnyTaskRunning, runOfTask, runTask } from "./runningTasks.ts";
import "./savedTasksMenu.css";

interface SavedTasksMenuProps {
  /** "" for the open folder. */
  root?: string | undefined;
}

/** The user's commands, run in the folder of the session. */
export function SavedTasksMenu({ root = "" }: SavedTasksMenuProps) {
  const button = useRef<HTMLButtonElement>(null);
  // A task stands for its output being shown. As typeof null is "object" too, the check for it
  // below has to rule out null first.
  const [shown, setShown] = useState<"menu" | "dialog" | SavedTask | null>(null);
  const close = () => setShown(null);
  // The result isn't used: the subscription is here to draw again when runs change, because
  // isAnyTaskRunning and runOfTask read them directly, outside React's state.
  useStored(onCommandRunsChanged, getCommandRuns);
  const isRunning = isAnyTaskRunning(root);
  const run = (task: SavedTask) => {
    close();
    // The callback may be called long after the menu has closed, from the notice about the task's
    // end, and then replaces whatever is open. runTask reports its own failures, so nothing is
    // caught here.
    void runTask(task, root, () => setShown(task));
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
          <TaskRows root={root} onRun={run} onShow={setShown} />
          <MenuLine />
          <MenuItem icon="plus" label="Add Task…" onClick={() => setShown("dialog")} />
        </Popup>
      )}
      {shown !== null && typeof shown === "object" && <TaskOutput task={shown} root={root} onClose={close} />}
      {shown === "dialog" && (
        <AddTaskDialog
          onClose={close}
          onCreate={async (task) => {
            // An empty root is passed as undefined, as in the other calls to the store. If saving
            // rejects, close is skipped, so the dialog stays open with the text and can show the
            // error.
            await addSavedTask(task, root || undefined);
            close();
          }}
        />
      )}
    </>
  );
}

function TaskOutput({ task, root, onClose }: { task: SavedTask; root: string; onClose(): void }) {
  // Looked up on each render rather than kept from the click, so if the task is started again the
  // view moves on to the newer run.
  const run = runOfTask(task, root);
  return (
    <Modal title={task.name} width={720} onClose={onClose}>
      {run ? <CommandRunView run={run} /> : <p>Its output is no longer kept.</p>}
    </Modal>
  );
}

interface TaskRowsProps {
  root: string;
  onRun(task: SavedTask): void;
  onShow(task: SavedTask): void;
}

function TaskRows({ root, onRun, onShow }: TaskRowsProps) {
  const tasks = useSavedTasks(root);
  const remove = async (task: SavedTask) => {
    // The undo is offered only after the deletion has succeeded; a failure goes to the catch at
    // the row's button instead. Undoing adds the task again from the copy held here, with the same
    // root.
    await deleteSavedTask(task, root || undefined);
    showUndo(`“${task.name}” deleted`, () => void addSavedTask(task, root || undefined).catch(showError));
  };
  // While the tasks are still being read, undefined?.length isn't 0, so this is passed over and
  // the map below gives undefined: nothing is drawn, rather than a wrong "No tasks yet."
  if (tasks?.length === 0) return <p className="tasks-none">No tasks yet.</p>;
  return tasks?.map((task) => {
    const run = runOfTask(task, root);
    // Compared with false because a task without a run gives undefined here, which !run?.done
    // would count as running. A click on a running task shows its output instead of starting it a
    // second time.
    const isRunning = run?.done === false;
    return (
      <div key={`${task.scope} ${task.id}`} className="tasks-row">
        <button
          type="button"
          role="menuitem"
          className="menu-row"
          onClick={() => (isRunning ? onShow(task) : onRun(task))}
        >
          <span className="menu-row-label">
            {task.name}
            <code>{task.command}</code>
          </span>
          <span className="menu-row-value">{isRunning ? "running…" : task.scope}</span>
        </button>
        {run && (
          <IconButton
            icon="terminal"
            size={13}
            label="Show output"
            aria-description={task.name}
            onClick={() => onShow(task)}
          />
        )}
        <IconButton
          icon="trash"
          size={13}
          label="Delete task"
          aria-description={task.name}
          onClick={() => void remove(task).catch(showError)}
        />
      </div>
    );
  });
}

/** undefined until they are read. */
function useSavedTasks(root: string): SavedTask[] | undefined {
  const [tasks, setTasks] = useState<SavedTask[]>();
  useEffect(() => {
    // Reading can't be called off, so a list that arrives after the root has changed or the menu
    // has closed is dropped by this flag. Otherwise the tasks of the earlier folder could replace
    // those of the new one.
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
