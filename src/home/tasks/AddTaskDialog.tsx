/*
 * Shows a modal form for a new task and hands the result to the caller. What is typed lives in a
 * draft, and each control writes back the whole task with its own field replaced. Submitting
 * passes trimmed texts to onCreate through useAction, whose busy flag blocks the button and whose
 * error appears at the Command field. The draft is emptied after a successful save, while closing
 * the dialog is then up to the caller.
 */
import { type FormEvent, useId } from "react";
import type { NewTask, TaskScope } from "../../agents/savedTasks.ts";
import { Button } from "../../app/controls/Button.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { useAction } from "../../app/useAction.ts";
import { useDraft } from "../../app/useDraft.ts";

const SCOPES: readonly [TaskScope, string][] = [
  ["workspace", "Workspace"],
  ["user", "User"],
];

const EMPTY: NewTask = { name: "", command: "", runOnCreate: false, scope: "workspace" };

interface AddTaskDialogProps {
  onClose(): void;
  onCreate(task: NewTask): Promise<void>;
}

export function AddTaskDialog({ onClose, onCreate }: AddTaskDialogProps) {
  // The submit button sits in the modal's footer, outside the form element, so it reaches the form
  // through this id.
  const form = useId();
  // Cancel and a successful save put EMPTY back. The modal's own onClose doesn't, so closing that
  // way leaves the draft as it was typed.
  const [task, setTask] = useDraft("new task", EMPTY);
  const { busy, error, run } = useAction();
  // Merges into the task of this render, so fields that change together belong in one call.
  const change = (fields: Partial<NewTask>) => setTask({ ...task, ...fields });
  // A name of two spaces becomes "" here and keeps the button disabled, while the field still
  // shows the spaces.
  const [name, command] = [task.name.trim(), task.command.trim()];

  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (name && command)
      void run(async () => {
        // The trimmed texts come after the spread, or the raw ones in task would win.
        await onCreate({ ...task, name, command });
        // Reached only once onCreate has resolved, so a failed save keeps the typed text for
        // another attempt.
        setTask(EMPTY);
      });
  };
  return (
    <Modal
      title="Add Task"
      width={420}
      onClose={onClose}
      footer={
        <>
          <Button
            onClick={() => {
              setTask(EMPTY);
              onClose();
            }}
          >
            Cancel
          </Button>
          <Button type="submit" form={form} variant="primary" disabled={!name || !command || busy}>
            {busy ? "Saving…" : "Add Task"}
          </Button>
        </>
      }
    >
      <form id={form} className="add-task" onSubmit={submit}>
        <TextField
          label="Name"
          placeholder="Dev server"
          value={task.name}
          onChange={(event) => change({ name: event.target.value })}
        />
        <TextField
          label="Command"
          placeholder="pnpm dev"
          value={task.command}
          error={error}
          onChange={(event) => change({ command: event.target.value })}
        />
        <label className="add-task-check">
          <input
            type="checkbox"
            checked={task.runOnCreate}
            onChange={(event) => change({ runOnCreate: event.target.checked })}
          />
          <span>
            Run automatically when a worktree is created
            {task.runOnCreate && (
              <small>These tasks run one after another: one that never ends holds back the rest.</small>
            )}
          </span>
        </label>
        <fieldset className="add-task-scope">
          <legend>Scope</legend>
          {SCOPES.map(([scope, label]) => (
            <Button
              key={scope}
              aria-pressed={task.scope === scope}
              className={task.scope === scope ? "is-chosen" : ""}
              onClick={() => change({ scope })}
            >
              {label}
            </Button>
          ))}
        </fieldset>
      </form>
    </Modal>
  );
}
