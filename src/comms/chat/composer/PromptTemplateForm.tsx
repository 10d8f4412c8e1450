/*
 * Asks for a value for each field of a prompt and hands the finished text to the composer. The
 * fields are read from the prompt's body at each render, and the values are kept in a draft under
 * the field's name.
 */
import type { FormEvent } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { TextArea } from "../../../app/controls/TextField.tsx";
import { useDraft } from "../../../app/useDraft.ts";
import { fillTemplate, templateFields } from "../../../lib/promptTemplate.ts";
import type { LibraryItem } from "../library/client.ts";

/** Fields with a long name ask for a longer text. */
const SHORT_NAME = 12;

/**
 * One constant for the start and the reset, so the empty value is the same object at every render.
 */
const NONE = {};

interface Props {
  prompt: LibraryItem;
  onInsert(text: string): void;
  onCancel(): void;
}

export function PromptTemplateForm({ prompt, onInsert, onCancel }: Props) {
  // Named by the prompt's id, so prompts with equal field names don't share values. Inserting
  // clears them; Cancel leaves them alone.
  const [values, setValues] = useDraft<Readonly<Record<string, string>>>(`fields of ${prompt.id}`, NONE);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // The reset doesn't touch `values` of this render, so the next line still fills in what was
    // typed.
    setValues(NONE);
    onInsert(fillTemplate(prompt.body, values));
  };
  return (
    <form className="chat-template" aria-label={prompt.name} onSubmit={submit}>
      <strong>{prompt.name}</strong>
      <div className="chat-template-fields">
        {templateFields(prompt.body).map((name, index) => (
          <TextArea
            key={name}
            label={name}
            rows={name.length > SHORT_NAME ? 3 : 1}
            autoFocus={index === 0}
            value={values[name] ?? ""}
            onChange={({ target }) => setValues({ ...values, [name]: target.value })}
          />
        ))}
      </div>
      <div className="chat-edit-foot">
        <Button onClick={onCancel}>Cancel</Button>
        <Button type="submit" variant="primary">
          Insert
        </Button>
      </div>
    </form>
  );
}
