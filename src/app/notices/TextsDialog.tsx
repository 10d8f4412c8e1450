import { type FormEvent, useId, useState } from "react";
import { capitalize } from "../../lib/format/capitalize.ts";
import { Button } from "../controls/Button.tsx";
import { ChoiceField } from "../controls/ChoiceField.tsx";
import { Modal } from "../controls/Modal.tsx";
import { TextArea, TextField } from "../controls/TextField.tsx";
import type { AskedText, Question } from "./notices.ts";

/** A question that is answered with texts. */
export function TextsDialog({ title, fields, answer }: Question & { fields: readonly AskedText[] }) {
  const form = useId();
  const submit = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    const data = new FormData(event.currentTarget);
    answer(fields.map((_field, index) => String(data.get(String(index)) ?? "").trim()));
  };
  return (
    <Modal
      title={title}
      width={420}
      onClose={() => answer(null)}
      footer={
        <>
          <Button onClick={() => answer(null)}>Cancel</Button>
          <Button type="submit" form={form} variant="primary">
            OK
          </Button>
        </>
      }
    >
      <form id={form} className="asked-texts" onSubmit={submit}>
        {fields.map(({ label, start = "", isOptional, isLong, choices }, index) => {
          if (choices)
            return (
              <AskedChoice
                key={label}
                name={String(index)}
                label={label}
                choices={choices}
                start={start || choices[0]}
              />
            );
          const field = {
            name: String(index),
            defaultValue: start,
            required: !isOptional,
            // The title of a single question says it already.
            ...(fields.length > 1 ? { label } : { "aria-label": label }),
            onFocus: ({ currentTarget }: { currentTarget: HTMLInputElement | HTMLTextAreaElement }) =>
              currentTarget.select(),
            "data-autofocus": index === 0 || undefined,
          };
          return isLong ? <TextArea key={label} {...field} /> : <TextField key={label} {...field} />;
        })}
      </form>
    </Modal>
  );
}

interface AskedChoiceProps {
  name: string;
  label: string;
  choices: readonly string[];
  start?: string;
}

function AskedChoice({ name, label, choices, start = "" }: AskedChoiceProps) {
  const [value, setValue] = useState(start);
  return (
    <>
      <ChoiceField
        label={label}
        value={value}
        choices={choices.map((choice) => [choice, capitalize(choice)])}
        onChange={setValue}
      />
      <input type="hidden" name={name} value={value} />
    </>
  );
}
