/*
 * Collects the details of a custom model and hands them to onAdd as a CustomModel. Text fields,
 * amounts and checkboxes are read from the form element by name through readForm, while the two
 * dropdowns keep their choices in state. Typing runs follow, which decides whether the add button
 * is enabled; submitting runs submit, which builds the model and fills in defaults. Storing the
 * model and closing the form are left to the caller.
 */
import { type FormEvent, useId, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { NumberField } from "../../app/controls/NumberField.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { readNumber } from "../../lib/format/readNumber.ts";
import type { CustomModel, ModelProvider } from "../../services/models/index.ts";

/**
 * Offered in this order; the starting provider below must be one of these.
 */
const MODEL_PROVIDERS: ModelProvider[] = ["auto", "anthropic", "openai", "xai", "openrouter"];
const MODEL_CLASSES = [
  "ostrel-varo-1.0",
  "ostrel-vesko-1.0",
  "ostrel-murin-1.0",
  "ostrel-ruvo-1.0",
  "chat-frontier",
  "chat-fast",
  "chat-openai",
  "edit",
  "varo-2.0-composer",
  "varo-2.0-fast",
];
/**
 * Both the starting amount of the context field and the fallback when that field is cleared or
 * reads as 0.
 */
const DEFAULT_CONTEXT = 128_000;

interface CustomModelFormProps {
  onAdd(model: CustomModel): void;
  onCancel(): void;
}

export function CustomModelForm({ onAdd, onCancel }: CustomModelFormProps) {
  // Ties the form to its heading through aria-labelledby; useId keeps the id distinct if several
  // forms are on the page.
  const title = useId();
  const [provider, setProvider] = useState<ModelProvider>("openrouter");
  const [modelClass, setModelClass] = useState("chat-frontier");
  // Starts as false because ID and label start out empty.
  const [canAdd, setCanAdd] = useState(false);
  // Input events bubble, so this one handler on the form hears its fields without a handler on
  // each.
  const follow = (event: FormEvent<HTMLFormElement>) => {
    const { text } = readForm(event.currentTarget);
    // The texts are trimmed, so an ID or label of spaces alone doesn't count.
    setCanAdd(text("id") !== "" && text("label") !== "");
  };
  const submit = (event: FormEvent<HTMLFormElement>) => {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault();
    const { text, amount, isChecked } = readForm(event.currentTarget);
    const modelOverride = text("override");
    // An empty override is falsy: hint falls back to the model class, and spreading "" adds no
    // modelOverride key at all. A cleared group becomes "Custom". Costs have no such fallback, so
    // a cleared cost is 0 and not the amount it started with.
    onAdd({
      id: text("id"),
      label: text("label"),
      hint: modelOverride || modelClass,
      provider,
      tier: "frontier",
      modelClass,
      ...(modelOverride && { modelOverride }),
      contextSize: amount("context") || DEFAULT_CONTEXT,
      capabilities: { tools: isChecked("tools"), vision: isChecked("vision") },
      cost: { in: amount("in"), out: amount("out"), cache: amount("cache") },
      custom: true,
      group: text("group") || "Custom",
    });
  };
  return (
    <form className="lm-form" aria-labelledby={title} onInput={follow} onSubmit={submit}>
      <h3 id={title}>Add a custom model</h3>
      <TextField name="id" label="ID" placeholder="my-model" autoFocus />
      <TextField name="label" label="Label" placeholder="My Model" />
      <TextField name="group" label="Group" defaultValue="Custom" />
      <Choice<ModelProvider>
        label="Provider"
        value={provider}
        values={MODEL_PROVIDERS}
        onChange={setProvider}
      />
      <Choice label="Model class" value={modelClass} values={MODEL_CLASSES} onChange={setModelClass} />
      <TextField name="override" label="Override id (optional)" placeholder="provider model id" />
      <AmountField name="context" label="Context tokens" start={DEFAULT_CONTEXT} step={1000} />
      <fieldset className="lm-checks">
        <legend>Capabilities</legend>
        <label>
          <input type="checkbox" name="tools" defaultChecked /> Tools
        </label>
        <label>
          <input type="checkbox" name="vision" /> Vision
        </label>
      </fieldset>
      <div className="lm-costs">
        <AmountField name="in" label="Cost in" start={100} />
        <AmountField name="out" label="Cost out" start={300} />
        <AmountField name="cache" label="Cost cache" start={10} />
      </div>
      <footer>
        <Button onClick={onCancel}>Cancel</Button>
        <Button type="submit" variant="primary" disabled={!canAdd}>
          Add model
        </Button>
      </footer>
    </form>
  );
}

/**
 * Takes a snapshot of the fields at the time of the call and gives back readers for it. The names
 * passed to these readers must match the name attributes in the form; a wrong one gives "", 0 or
 * false without an error.
 */
function readForm(form: HTMLFormElement) {
  const data = new FormData(form);
  const text = (name: string) => String(data.get(name) ?? "").trim();
  return {
    text,
    // The fields have asked about fractions already.
    amount: (name: string) => readNumber(text(name)) ?? readNumber(text(name), false) ?? 0,
    // FormData leaves out a checkbox that isn't ticked, so being present is the answer.
    isChecked: (name: string) => data.has(name),
  };
}

interface ChoiceProps<T extends string> {
  label: string;
  value: T;
  values: readonly T[];
  onChange(value: T): void;
}

/**
 * The visible label is hidden from screen readers because the dropdown carries the same one. The
 * cast to T holds as long as the options are built from values alone.
 */
const Choice = <T extends string>({ label, value, values, onChange }: ChoiceProps<T>) => (
  <div className="lm-choice">
    <span aria-hidden="true">{label}</span>
    <Dropdown
      className="is-framed"
      label={label}
      value={value}
      groups={[{ options: values.map((id) => ({ value: id, label: id })) }]}
      onChange={(id) => onChange(id as T)}
    />
  </div>
);

interface AmountFieldProps {
  name: string;
  label: string;
  /**
   * Used for the first render only; a later change doesn't reset what was typed.
   */
  start: number;
  step?: number | "any";
}

function AmountField({ start, step = "any", ...field }: AmountFieldProps) {
  // Kept as text so that a cleared or half-typed amount can stand in the field; it becomes a
  // number only when readForm reads it.
  const [text, setText] = useState(String(start));
  // The name travels within field, and readForm finds the amount by it.
  return <NumberField {...field} min={0} step={step} value={text} onChange={setText} />;
}
