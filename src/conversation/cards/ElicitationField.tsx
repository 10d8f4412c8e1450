import { useId } from "react";
import type { FieldSchema } from "./elicitationContent.ts";

interface Props {
  name: string;
  schema: FieldSchema;
  required: boolean;
  value: string;
  onChange(value: string): void;
}

const inputType = ({ type, format }: FieldSchema) =>
  type === "number" || type === "integer" ? "number" : format === "email" ? "email" : "text";

export function ElicitationField({ name, schema, required, value, onChange }: Props) {
  const id = useId();
  const { title, description, type, enum: choices, enumNames } = schema;
  const common = { id, "aria-describedby": description ? `${id}-hint` : undefined };
  return (
    <div className={`form-field ${type === "boolean" ? "is-check" : ""}`}>
      <label htmlFor={id}>
        {title || name}
        {required && "*"}
      </label>
      {choices?.length ? (
        <select {...common} value={value} onChange={(event) => onChange(event.target.value)}>
          <option value="">Choose…</option>
          {choices.map((choice, index) => (
            <option key={choice} value={choice}>
              {enumNames?.[index] ?? choice}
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
          type={inputType(schema)}
          step={type === "integer" ? 1 : "any"}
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
