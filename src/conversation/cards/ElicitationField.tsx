/*
 * Draws the control that fits a field's schema and reports each change as a string, whatever the
 * type. A checkbox gives "true" or "false", and a list of choices gives JSON, which chosenOf reads
 * back. The component holds no value of its own: it shows what the caller passes, so the caller
 * has to store each change.
 */
import { useId } from "react";
import { NumberField } from "../../app/controls/NumberField.tsx";
import { choicesOf, chosenOf, type FieldSchema } from "./elicitationContent.ts";

interface Props {
  name: string;
  schema: FieldSchema;
  required: boolean;
  value: string;
  onChange(value: string): void;
}

export function ElicitationField({ name, schema, required, value, onChange }: Props) {
  const id = useId();
  const { title, description, type, format } = schema;
  const choices = choicesOf(schema);
  // Comes before the choices are looked at, so a number is typed even if its schema lists some.
  // NumberField gets the label and the hint itself and needs none of the frame below.
  if (type === "number" || type === "integer")
    return (
      <NumberField
        label={`${title || name}${required ? "*" : ""}`}
        hint={description}
        step={type === "integer" ? 1 : "any"}
        value={value}
        onChange={onChange}
      />
    );
  // The hint is drawn only with a description, so the reference to it is left out together with
  // it.
  const common = { id, "aria-describedby": description ? `${id}-hint` : undefined };
  // The order of the cases matters: an array has choices too, and would become a select for a
  // single one if it weren't asked for first.
  return (
    <div className={`form-field ${type === "boolean" ? "is-check" : ""}`}>
      <label htmlFor={id}>
        {title || name}
        {required && "*"}
      </label>
      {type === "array" ? (
        <fieldset {...common} aria-label={title || name} className="form-choices">
          {choices.map(([choice, label]) => (
            <label key={choice}>
              <input
                type="checkbox"
                checked={chosenOf(value).includes(choice)}
                onChange={({ target }) => {
                  // Taken out first and then added at the end, so no choice is in the list twice.
                  // The order is that of ticking: from ["a","b"], unticking a gives ["b"], and
                  // ticking it again gives ["b","a"].
                  const others = chosenOf(value).filter((other) => other !== choice);
                  onChange(JSON.stringify(target.checked ? [...others, choice] : others));
                }}
              />
              {label}
            </label>
          ))}
        </fieldset>
      ) : choices.length > 0 ? (
        <select {...common} value={value} onChange={(event) => onChange(event.target.value)}>
          <option value="">Choose…</option>
          {choices.map(([choice, label]) => (
            <option key={choice} value={choice}>
              {label}
            </option>
          ))}
        </select>
      ) : type === "boolean" ? (
        <input
          {...common}
          type="checkbox"
          checked={value === "true"}
          onChange={(event) => onChange(String(event.target.checked))}
        />
      ) : (
        <input
          {...common}
          type={format === "email" ? "email" : "text"}
          value={value}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
      {description && (
        <span id={`${id}-hint`} className="form-hint">
          {description}
        </span>
      )}
    </div>
  );
}
