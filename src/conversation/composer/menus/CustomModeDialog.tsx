/*
 * Edits a draft of a custom mode and hands it over on Save or Create. The draft lives under a key
 * made from the mode's id, outside this component's own state, so closing by way of the modal
 * keeps what was typed. Cancel and Save both reset it first. All new modes share one key, as they
 * have no id yet.
 */
import type { CustomMode, CustomModeDraft } from "../../../agents/modes/index.ts";
import { Button } from "../../../app/controls/Button.tsx";
import { Modal } from "../../../app/controls/Modal.tsx";
import { TextArea, TextField } from "../../../app/controls/TextField.tsx";
import { useDraft } from "../../../app/useDraft.ts";
import "./customModeDialog.css";

interface Props {
  /** Absent for a new mode. */
  initial?: CustomMode;
  /**
   * Gets the texts as typed: blanks around them count only for whether the button is enabled. The
   * dialog doesn't call `onClose` after it, so closing is up to the owner.
   */
  onSave(draft: CustomModeDraft): void;
  /**
   * Without this there is no Delete button.
   */
  onDelete?(): void;
  onClose(): void;
}

export function CustomModeDialog({ initial, onSave, onDelete, onClose }: Props) {
  // Serves twice: as the first content of the draft, and as what `end` puts back. A new mode
  // begins with empty texts and one agent.
  const start = {
    id: initial?.id,
    label: initial?.label ?? "",
    hint: initial?.hint ?? "",
    instructions: initial?.instructions ?? "",
    maxConcurrency: initial?.maxConcurrency ?? 1,
  };
  // A stray press beside the dialog takes nothing away.
  const [draft, setDraft] = useDraft(`mode ${initial?.id}`, start);
  // Merges into the newest draft, so a change to one field keeps the others.
  const change = (changes: Partial<typeof draft>) => setDraft((now) => ({ ...now, ...changes }));
  const end = () => setDraft(() => start);
  return (
    <Modal
      title={initial ? "Edit mode" : "Create mode"}
      width={520}
      onClose={onClose}
      footer={
        <>
          {onDelete && (
            <Button variant="danger" className="mode-dialog-delete" onClick={onDelete}>
              Delete
            </Button>
          )}
          <Button
            onClick={() => {
              // Only an explicit Cancel discards the draft; `onClose` alone would bring the typed
              // text back at the next opening.
              end();
              onClose();
            }}
          >
            Cancel
          </Button>
          <Button
            variant="primary"
            disabled={!draft.label.trim() || !draft.instructions.trim()}
            onClick={() => {
              // The reset doesn't touch `draft` in this handler, which still holds the values of
              // the render it belongs to. So the typed texts are saved, not the starting ones.
              end();
              onSave(draft);
            }}
          >
            {initial ? "Save" : "Create"}
          </Button>
        </>
      }
    >
      <div className="mode-dialog">
        <TextField
          label="Name"
          placeholder="e.g. Reviewer"
          data-autofocus
          value={draft.label}
          onChange={({ target }) => change({ label: target.value })}
        />
        <TextField
          label="Short hint"
          placeholder="One line shown in the menu"
          value={draft.hint}
          onChange={({ target }) => change({ hint: target.value })}
        />
        <TextArea
          label="Instructions"
          placeholder="The system prompt for this mode. Describe how the agent should behave, what to focus on, and any constraints."
          rows={8}
          spellCheck={false}
          autoCorrect="off"
          autoCapitalize="off"
          value={draft.instructions}
          onChange={({ target }) => change({ instructions: target.value })}
        />
        <label className="mode-dialog-agents">
          Parallel agents: {draft.maxConcurrency}
          <input
            type="range"
            min={1}
            max={5}
            step={1}
            value={draft.maxConcurrency}
            onChange={({ target }) => change({ maxConcurrency: Number(target.value) })}
          />
        </label>
      </div>
    </Modal>
  );
}
