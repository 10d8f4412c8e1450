/*
 * Draws a question whose answer is a list of texts, one per field and in the order of the fields.
 * A plain question keeps its texts in local state and answers as soon as it is submitted. A
 * question with something to send keeps them in a draft, waits for the sending to work and only
 * then answers, so a failure leaves the form open with its error. Both hand their state to the
 * same form, which holds none of its own.
 */
import { type FormEvent, useId, useState } from "react";
import { capitalize } from "../../lib/format/capitalize.ts";
import { Button } from "../controls/Button.tsx";
import { ChoiceField } from "../controls/ChoiceField.tsx";
import { Modal } from "../controls/Modal.tsx";
import { TextArea, TextField } from "../controls/TextField.tsx";
import { SuiteError } from "../suite/SuiteError.tsx";
import { useAction } from "../useAction.ts";
import { useDraft } from "../useDraft.ts";
import type { AskedText, Question, SentTexts } from "./notices.ts";

/**
 * Makes the fields mandatory, so the forms below needn't check for them.
 */
interface TextsQuestion extends Question {
  fields: readonly AskedText[];
}

/** A question that is answered with texts. */
export function TextsDialog({ sent, ...question }: TextsQuestion) {
  return sent ? <SentTextsForm {...question} {...sent} /> : <PlainTextsForm {...question} />;
}

/**
 * An explicit start wins, then the first choice, then "". A field with the choices "day" and
 * "week" and no start begins as "day", so the value matches an option from the outset.
 */
const startsOf = (fields: readonly AskedText[]) =>
  fields.map(({ start = "", choices = [] }) => start || (choices[0] ?? ""));
const trimmed = (texts: readonly string[]) => texts.map((text) => text.trim());

function PlainTextsForm({ title, fields, answer }: TextsQuestion) {
  // The function runs on the first render only; later renders don't overwrite what was typed.
  const [texts, setTexts] = useState(() => startsOf(fields));
  const cancel = () => answer(null);
  return (
    <TextsForm
      {...{ title, fields, texts }}
      onChange={setTexts}
      onSubmit={() => answer(trimmed(texts))}
      onCancel={cancel}
      onClose={cancel}
    />
  );
}

function SentTextsForm({ title, fields, answer, of, send }: TextsQuestion & SentTexts) {
  const starts = startsOf(fields);
  // The draft is filed under the question's own name, so two questions with the same name would
  // share their texts.
  const [texts, setTexts, sendOnce] = useDraft(of, starts);
  const { busy, error, run } = useAction();
  const submit = async () => {
    // A falsy result means that the sending didn't go through. Leaving here keeps the draft and
    // the open question for another try.
    if (!(await run(() => sendOnce(() => send(trimmed(texts)))))) return;
    setTexts(starts);
    answer(texts);
  };
  return (
    <TextsForm
      {...{ title, fields, texts, busy, error }}
      onChange={setTexts}
      onSubmit={() => void submit()}
      onCancel={() => {
        // Cancel throws the draft away before it answers. Closing answers null too but leaves the
        // draft alone, so an accidental Escape costs no typing.
        setTexts(starts);
        answer(null);
      }}
      onClose={() => answer(null)}
    />
  );
}

interface TextsFormProps {
  title: string;
  fields: readonly AskedText[];
  texts: readonly string[];
  busy?: boolean;
  error?: string | null;
  onChange(texts: string[]): void;
  onSubmit(): void;
  /** The user wants none of it. */
  onCancel(): void;
  /** Escape, or a press beside it. */
  onClose(): void;
}

function TextsForm({ title, fields, texts, busy, error, onChange, onSubmit, ...ways }: TextsFormProps) {
  // The OK button sits in the dialog's footer, outside the form element; this id ties it to the
  // form, so that clicking it submits and the browser checks the required fields.
  const form = useId();
  const submit = (event: FormEvent<HTMLFormElement>) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    onSubmit();
  };
  return (
    <Modal
      title={title}
      width={420}
      onClose={ways.onClose}
      footer={
        <>
          <Button onClick={ways.onCancel}>Cancel</Button>
          <Button type="submit" form={form} variant="primary" busy={busy}>
            OK
          </Button>
        </>
      }
    >
      <form id={form} className="asked-texts" onSubmit={submit}>
        {fields.map(({ label, start = "", isOptional, isLong, choices }, index) => {
          const value = texts[index] ?? "";
          // Copies the list with one entry replaced: ["a", "b"] with index 1 and "c" becomes ["a",
          // "c"]. React needs the new array to notice the change.
          const change = (text: string) => onChange(texts.with(index, text));
          // Choices go first, so isLong and isOptional have no effect on such a field.
          if (choices)
            return (
              <ChoiceField
                key={label}
                label={label}
                value={value}
                choices={choices.map((choice) => [choice, capitalize(choice)])}
                onChange={change}
              />
            );
          const field = {
            name: String(index),
            value,
            onChange: ({ target }: { target: HTMLInputElement | HTMLTextAreaElement }) =>
              change(target.value),
            required: !isOptional,
            // The title of a single question says it already.
            ...(fields.length > 1 ? { label } : { "aria-label": label }),
            // What is only proposed goes with the first letter.
            onFocus: ({ currentTarget }: { currentTarget: HTMLInputElement | HTMLTextAreaElement }) => {
              // Only an untouched proposal is selected. Once the text differs, coming back to the
              // field leaves the selection as it is.
              if (value === start) currentTarget.select();
            },
            "data-autofocus": index === 0 || undefined,
          };
          return isLong ? <TextArea key={label} {...field} /> : <TextField key={label} {...field} />;
        })}
        <SuiteError text={error ?? null} />
      </form>
    </Modal>
  );
}
