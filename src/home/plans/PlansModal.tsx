/*
 * Shows the saved plans in a dialog, where one can be read, ticked off, edited, deleted or handed
 * to an agent. PlansModal holds the list, the selection and whether it is being edited; PlanView
 * and PlanEditor only report back to it. Changes to the files go through one path: do the work,
 * load all plans again, and select the one the work points to. Before existing text is
 * overwritten, it is compared with what the user last read, since agents may write to the same
 * files.
 */
import { useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { confirmAction, showError, showToast, showUndo } from "../../app/notices/notices.ts";
import { useAction } from "../../app/useAction.ts";
import { useDraft } from "../../app/useDraft.ts";
import { getWorkspaceRoot } from "../../services/workspace/index.ts";
import { deletePlan, isPlanChanged, loadPlans, type PlanRecord, saveNewPlan, savePlan } from "./planFiles.ts";
import { planChecklist, togglePlanChecklistLine } from "./planText.ts";
import "./plansModal.css";

export interface PlansModalProps {
  onClose(): void;
  onBuild(plan: PlanRecord): void;
  onBuildParallel(plan: PlanRecord): void;
  onRefine(plan: PlanRecord): void;
  /** Whether the last build of the plan can be taken back. */
  canRestart(plan: PlanRecord): boolean;
  onRestart(plan: PlanRecord): void;
}

/**
 * The id alone is not enough, as plans of different scopes may share one.
 */
const isSamePlan = (a: PlanRecord, b: PlanRecord) => a.id === b.id && a.scope === b.scope;

export function PlansModal(props: PlansModalProps) {
  // Undefined until the first load is done, so that the list isn't called empty too early.
  const [plans, setPlans] = useState<PlanRecord[]>();
  const [selected, setSelected] = useState<PlanRecord | null>(null);
  const [isEditing, setEditing] = useState(false);
  // Choosing a plan always leaves the editor; otherwise it would open on the plan just clicked.
  const choose = (plan: PlanRecord | null) => {
    setSelected(plan);
    setEditing(false);
  };
  // The records are new after each load, so the selection is looked up again. When nothing
  // matches, no plan is selected.
  const reload = async (find: (plan: PlanRecord) => boolean) => {
    const loaded = await loadPlans();
    setPlans(loaded);
    choose(loaded.find(find) ?? null);
  };
  useEffect(() => {
    // Loading may outlast the dialog; its result is then dropped.
    let isOpen = true;
    void loadPlans().then((loaded) => {
      if (isOpen) setPlans(loaded);
    });
    return () => {
      isOpen = false;
    };
  }, []);

  /** What goes wrong is told, and leaves everything as it was. */
  const change = (work: () => Promise<(plan: PlanRecord) => boolean>) =>
    void work().then(reload).catch(showError);
  // Saved plans are in the workspace, so one with the same id in another scope must not be picked.
  const saved = (id: string) => (plan: PlanRecord) => plan.scope === "workspace" && plan.id === id;
  // The line number belongs to the text on screen. If the file has changed since, the same number
  // may mean another line, so nothing is written then. Both ways end in a reload, which shows the
  // current text.
  const toggle = (plan: PlanRecord, line: number) =>
    change(async () => {
      if (await isPlanChanged(plan.id, plan.markdown))
        showToast("The plan was changed meanwhile. This is what it says now.");
      else await savePlan(togglePlanChecklistLine(plan.markdown, line), plan.id);
      return saved(plan.id);
    });
  const remove = (plan: PlanRecord) =>
    change(async () => {
      // Deletes without asking first, since the notice offers to take it back. The function it
      // gives is kept for that.
      const bringBack = await deletePlan(plan.id);
      // Undoing is a change like the others: it reloads the list and selects the plan that has
      // come back.
      showUndo(`“${plan.title}” deleted`, () =>
        change(async () => {
          await bringBack();
          return saved(plan.id);
        }),
      );
      // Matches no plan, so nothing is selected after the deletion.
      return () => false;
    });

  return (
    <Modal title="Plans" width={860} className="plans" onClose={props.onClose}>
      <nav className="plans-list" aria-label="Saved plans">
        {plans?.length === 0 && <p>No saved plans yet. Create one in Plan mode, then save it here.</p>}
        {plans?.map((plan) => (
          <button
            key={plan.path}
            type="button"
            className={`plans-item ${selected && isSamePlan(plan, selected) ? "is-active" : ""}`}
            aria-current={selected !== null && isSamePlan(plan, selected)}
            onClick={() => choose(plan)}
          >
            <span>{plan.title}</span>
            <small>{plan.scope}</small>
          </button>
        ))}
        <Button
          variant="quiet"
          icon="plus"
          onClick={() => {
            // Editing with nothing selected means a new plan. Calling choose(null) here would
            // leave the editor closed.
            setSelected(null);
            setEditing(true);
          }}
        >
          New plan
        </Button>
      </nav>
      {!selected && !isEditing && (
        <EmptyState
          icon="list"
          title={plans?.length === 0 ? "Nothing here yet." : "Select a plan to view it."}
        />
      )}
      {selected && !isEditing && (
        <PlanView
          {...props}
          plan={selected}
          onToggle={(line) => toggle(selected, line)}
          onEdit={() => setEditing(true)}
          onDelete={() => remove(selected)}
        />
      )}
      {isEditing && (
        <PlanEditor
          key={selected?.path}
          plan={selected}
          onSaved={(id) => change(async () => saved(id))}
          onCancel={() => setEditing(false)}
        />
      )}
    </Modal>
  );
}

interface PlanViewProps extends PlansModalProps {
  plan: PlanRecord;
  onToggle(line: number): void;
  onEdit(): void;
  onDelete(): void;
}

function PlanView(props: PlanViewProps) {
  const { plan, onClose, onBuild, onBuildParallel, onRefine, canRestart, onRestart } = props;
  // Plans of another scope can't be ticked off or deleted here. Edit is still offered, because
  // saving one makes a copy in the workspace.
  const isOwn = plan.scope === "workspace";
  // Each item carries its line in the Markdown, which is what a tick reports back.
  const items = planChecklist(plan.markdown);
  // Makes a click handler that passes on the plan and then closes the dialog. Edit and Delete
  // don't use it, as they go on inside the dialog.
  const thenClose = (run: (plan: PlanRecord) => void) => () => {
    run(plan);
    onClose();
  };
  return (
    <div className="plans-plan">
      <div className="plans-text">
        {items.length > 0 && (
          <ul className="plans-checklist">
            {items.map(({ line, text, done }) => (
              <li key={line}>
                <label className={done ? "is-done" : ""}>
                  <input
                    type="checkbox"
                    checked={done}
                    disabled={!isOwn}
                    onChange={() => props.onToggle(line)}
                  />
                  <span>{text}</span>
                </label>
              </li>
            ))}
          </ul>
        )}
        <pre className="selectable">{plan.markdown}</pre>
      </div>
      <footer className="plans-actions">
        <Button variant="primary" onClick={thenClose(onBuild)}>
          Build plan
        </Button>
        {canRestart(plan) && (
          <Button
            data-tip="Undo every change the last build of this plan made, then build the plan as it reads now"
            onClick={thenClose(onRestart)}
          >
            Restart from plan
          </Button>
        )}
        <Button
          data-tip="Split the plan into independent parts and build them at the same time; dependent parts wait for what they need"
          onClick={thenClose(onBuildParallel)}
        >
          Build in parallel
        </Button>
        <Button onClick={thenClose(onRefine)}>Refine</Button>
        <Button onClick={props.onEdit}>Edit</Button>
        {isOwn && (
          <Button variant="danger" onClick={props.onDelete}>
            Delete
          </Button>
        )}
      </footer>
    </div>
  );
}

const REPLACE = {
  title: "The plan was changed meanwhile. Replace what it says now?",
  message: "An agent may have ticked off what it has done.",
  confirmLabel: "Replace",
  cancelLabel: "Go on writing",
};

interface PlanEditorProps {
  /** Null for a new one. */
  plan: PlanRecord | null;
  onSaved(id: string): void;
  onCancel(): void;
}

/** What is written stays while another plan is looked at, and when the dialog is closed. */
function PlanEditor({ plan, onSaved, onCancel }: PlanEditorProps) {
  // The draft has two texts: markdown is what is being written, and read is what the plan said
  // when the draft was begun. Typing changes only the first.
  const start = { markdown: plan?.markdown ?? "", read: plan?.markdown ?? "" };
  // Drafts are kept apart by workspace and path. A new plan has no path, so each workspace has one
  // draft for new plans.
  const [{ markdown: text, read }, setDraft] = useDraft(`plan ${getWorkspaceRoot()} ${plan?.path}`, start);
  const { run } = useAction();
  const save = async () => {
    // One of the user's own gets a copy in the project.
    const id = plan?.scope === "workspace" ? plan.id : undefined;
    // Compares with the text the draft was begun from, not with the plan as loaded now, so changes
    // made while the draft lay aside are noticed too. Declining keeps the draft and the editor.
    if (id !== undefined && (await isPlanChanged(id, read)) && !(await confirmAction(REPLACE))) return;
    const savedId = await (id === undefined ? saveNewPlan(text) : savePlan(text, id));
    // Reached only when saving has worked; after a failure the written text is still in the draft.
    setDraft(start);
    onSaved(savedId);
  };
  return (
    <div className="plans-plan">
      <textarea
        className="plans-editor"
        aria-label="Text of the plan"
        rows={18}
        placeholder="Write the plan, or paste what an agent answered in Plan mode. The first line is its title."
        // biome-ignore lint/a11y/noAutofocus: the user has just asked to edit it
        autoFocus
        value={text}
        onChange={(event) => setDraft((now) => ({ ...now, markdown: event.target.value }))}
      />
      <footer className="plans-actions">
        <Button
          variant="primary"
          disabled={!text.trim()}
          onClick={() => void run(() => save().catch(showError))}
        >
          Save to workspace
        </Button>
        <Button
          onClick={() => {
            // Cancel throws away what was written, whereas closing the dialog keeps it.
            setDraft(() => start);
            onCancel();
          }}
        >
          Cancel
        </Button>
      </footer>
    </div>
  );
}
