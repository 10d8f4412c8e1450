import { type ReactNode, useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { ModelPicker } from "../../../app/controls/ModelPicker.tsx";
import { TextArea, TextField } from "../../../app/controls/TextField.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useDraft } from "../../../app/useDraft.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { templateFields } from "../../../lib/promptTemplate.ts";
import { MAX_STACKS } from "../records/chatRecord.ts";
import { useChat } from "../state/useChat.ts";
import { toggled } from "../toggled.ts";
import { createLibraryItem, type LibraryItem, type LibraryKind, updateLibraryItem } from "./client.ts";

interface LibraryItemForm {
  /** Absent for a new item. */
  id?: string;
  kind: LibraryKind;
  name: string;
  body: string;
  /** Empty: the chat's. */
  model: string;
  stacks: readonly string[];
  /** Personal details are removed from documents. */
  pii: boolean;
  shared: boolean;
}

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

function formFor(edited: LibraryItem | LibraryKind): LibraryItemForm {
  if (typeof edited === "string") {
    return { kind: edited, name: "", body: "", model: "", stacks: [], pii: false, shared: false };
  }
  const { id, kind, name, body, data, shared } = edited;
  const { model = "", stacks = [], pii_scrub: pii = false } = data;
  return { id, kind, name, body, model, stacks, pii, shared };
}

function dataOf({ kind, model, stacks, pii }: LibraryItemForm): LibraryItem["data"] {
  if (kind === "persona") return { model, stacks: [...stacks] };
  return kind === "stack" ? { pii_scrub: pii } : {};
}

interface Props {
  edited: LibraryItem | LibraryKind;
  onSaved(): void;
  onCancel(): void;
  onError(message: string | null): void;
}

export function LibraryItemEditor({ edited, onSaved, onCancel, onError }: Props) {
  const [first] = useState(() => formFor(edited));
  const [form, setForm] = useDraft(`library ${first.id ?? first.kind}`, first);
  const { busy, run } = useAction();
  const { id, kind, name, body, shared } = form;
  const set = (fields: Partial<LibraryItemForm>) => setForm((current) => ({ ...current, ...fields }));
  const save = async () => {
    const fields = { name: name.trim(), body, data: dataOf(form), shared };
    onError(null);
    try {
      await (id ? updateLibraryItem(id, fields) : createLibraryItem(kind, fields));
      setForm(first);
      onSaved();
    } catch (error) {
      onError(messageOf(error));
    }
  };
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
      {kind === "persona" && <PersonaChoices form={form} set={set} />}
      {kind === "stack" && (
        <Check checked={form.pii} onChange={(pii) => set({ pii })}>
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
            setForm(first);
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
  form: LibraryItemForm;
  set(fields: Partial<LibraryItemForm>): void;
}

function PersonaChoices({ form: { model, stacks }, set }: PersonaChoicesProps) {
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
