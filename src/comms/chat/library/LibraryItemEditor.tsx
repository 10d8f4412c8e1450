/*
 * Edits one library item, or makes a new one, for all three kinds with a single form. The item is
 * first turned into a full set of fields, which a named draft then holds while the user types.
 * Saving trims the name and creates or updates, depending on whether there is an id; the drawer
 * learns of success or failure through the callbacks. Kinds differ only in their labels, their
 * default data and the extra choices shown.
 */
import type { ReactNode } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { ModelPicker } from "../../../app/controls/ModelPicker.tsx";
import { TextArea, TextField } from "../../../app/controls/TextField.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useRecordDraft } from "../../../app/useDraft.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { templateFields } from "../../../lib/promptTemplate.ts";
import { MAX_STACKS } from "../records/chatRecord.ts";
import { useChat } from "../state/useChat.ts";
import { toggled } from "../toggled.ts";
import {
  createLibraryItem,
  type LibraryItem,
  type LibraryItemFields,
  type LibraryKind,
  updateLibraryItem,
} from "./client.ts";

const PLACEHOLDERS: Record<LibraryKind, string> = {
  persona: "Instructions, e.g. You are a careful editor. Keep the author's voice…",
  prompt: "Prompt, e.g. Summarise {{document}} for {{audience}} in five bullets.",
  stack: "What's in this stack (optional)",
};
const LABELS: Record<LibraryKind, string> = {
  persona: "Instructions",
  prompt: "Prompt",
  stack: "Description",
};

/**
 * Each kind's data before the user chooses anything. These objects are shared by all new items, so
 * a change has to build a new object, as `setData` does.
 */
const DATA: Record<LibraryKind, LibraryItem["data"]> = {
  persona: { model: "", stacks: [] },
  prompt: {},
  stack: { pii_scrub: false },
};

/**
 * Gives new and existing items the same shape, so the form needs no cases for missing values.
 */
function fieldsOf(edited: LibraryItem | LibraryKind): LibraryItemFields {
  if (typeof edited === "string") return { name: "", body: "", data: DATA[edited], shared: false };
  const { kind, name, body, data, shared } = edited;
  // The defaults come first, so the item's own data wins. A persona with { model: "x" } becomes {
  // model: "x", stacks: [] }.
  return { name, body, data: { ...DATA[kind], ...data }, shared };
}

interface Props {
  /**
   * An item is changed in place; a bare kind starts a new item of that kind.
   */
  edited: LibraryItem | LibraryKind;
  onSaved(): void;
  onCancel(): void;
  onError(message: string | null): void;
}

export function LibraryItemEditor({ edited, onSaved, onCancel, onError }: Props) {
  const kind = typeof edited === "string" ? edited : edited.kind;
  const id = typeof edited === "string" ? null : edited.id;
  // Named by the id, or by the kind for a new item: an unfinished new prompt and an unfinished new
  // persona don't mix.
  const draft = useRecordDraft(`library ${id ?? kind}`, fieldsOf(edited));
  const { busy, run } = useAction();
  const { name, body, data, shared } = draft.fields;
  const set = draft.change;
  // `data` is one field of the draft and is replaced as a whole. Merging keeps the rest, so
  // choosing a model doesn't drop the stacks.
  const setData = (change: LibraryItem["data"]) => set({ data: { ...data, ...change } });
  // `read` goes along with an update only; a new item has no earlier fields.
  const send = (typed: LibraryItemFields, read: LibraryItemFields) => {
    // Trimmed on sending and not while typing, where it would swallow the space between two words
    // as it is typed.
    const fields = { ...typed, name: typed.name.trim() };
    return id ? updateLibraryItem(id, fields, read) : createLibraryItem(kind, fields);
  };
  const save = async () => {
    onError(null);
    try {
      await draft.save(send);
      // Reached only when the save succeeded. After a failure the form stays open with its fields,
      // and the drawer shows the message.
      onSaved();
    } catch (error) {
      onError(messageOf(error));
    }
  };
  // Only prompts have fields; double braces in a persona's instructions stay plain text. Since it
  // is worked out from the draft's body, the hint below follows the typing.
  const fields = kind === "prompt" ? templateFields(body) : [];
  return (
    <form
      className="chat-item-form"
      onSubmit={(event) => {
        event.preventDefault();
        void run(save);
      }}
    >
      <TextField
        label="Name"
        maxLength={120}
        autoFocus
        value={name}
        onChange={({ target }) => set({ name: target.value })}
      />
      <TextArea
        label={LABELS[kind]}
        rows={kind === "stack" ? 2 : 8}
        maxLength={20_000}
        placeholder={PLACEHOLDERS[kind]}
        hint={fields.length > 0 && `Fields: ${fields.join(", ")}`}
        value={body}
        onChange={({ target }) => set({ body: target.value })}
      />
      {kind === "persona" && <PersonaChoices data={data} set={setData} />}
      {kind === "stack" && (
        <Check checked={data.pii_scrub ?? false} onChange={(pii_scrub) => setData({ pii_scrub })}>
          Remove emails, phone, card and ID numbers from documents before they're stored
        </Check>
      )}
      <Check
        checked={shared}
        disabled={typeof edited === "object" && !edited.mine}
        onChange={(on) => set({ shared: on })}
      >
        Share with my workspace
      </Check>
      <div className="chat-edit-foot">
        <Button
          onClick={() => {
            // Ends the draft before the form goes away. Switching tabs in the drawer unmounts the
            // form without this call.
            draft.end();
            onCancel();
          }}
        >
          Cancel
        </Button>
        <Button type="submit" variant="primary" disabled={busy || !name.trim()}>
          {id ? "Save" : "Create"}
        </Button>
      </div>
    </form>
  );
}

interface PersonaChoicesProps {
  data: LibraryItem["data"];
  set(data: LibraryItem["data"]): void;
}

/**
 * An empty model means that the chat's own is used. The picker then shows "auto", and the link for
 * going back to the chat's model is hidden because there is nothing to undo.
 */
function PersonaChoices({ data: { model = "", stacks = [] }, set }: PersonaChoicesProps) {
  // Filtered after selecting, so that the selector answers the store's own array and not a new one
  // at each call.
  const all = useChat((state) => state.items).filter(({ kind }) => kind === "stack");
  return (
    <>
      <div className="chat-item-model">
        <span>Model</span>
        <ModelPicker className="is-framed" value={model || "auto"} onChange={(id) => set({ model: id })} />
        {model && (
          <button type="button" className="chat-link" onClick={() => set({ model: "" })}>
            Use the chat's model
          </button>
        )}
      </div>
      {all.length > 0 && (
        <fieldset className="chat-item-stacks">
          <legend>Knowledge it always searches</legend>
          {all.map(({ id, name }) => (
            <Check
              key={id}
              checked={stacks.includes(id)}
              onChange={() => set({ stacks: toggled(stacks, id, MAX_STACKS) })}
            >
              {name}
            </Check>
          ))}
        </fieldset>
      )}
    </>
  );
}

interface CheckProps {
  checked: boolean;
  disabled?: boolean;
  onChange(on: boolean): void;
  children: ReactNode;
}

/**
 * The label wraps its input, so a click on the words switches the box too, without an id to
 * connect them.
 */
const Check = ({ checked, disabled, onChange, children }: CheckProps) => (
  <label className="chat-check">
    <input
      type="checkbox"
      checked={checked}
      disabled={disabled}
      onChange={({ target }) => onChange(target.checked)}
    />
    {children}
  </label>
);
