/** The fields of a form that an MCP server sends, and what the user typed into them. */
import type { ElicitSchema } from "../../lib/sessionEvents.ts";

export type FieldSchema = NonNullable<ElicitSchema["properties"]>[string];
export type FieldValues = Record<string, string>;

export interface FormField {
  name: string;
  schema: FieldSchema;
  required: boolean;
}

export const fieldsOf = (schema: ElicitSchema | undefined): FormField[] =>
  Object.entries(schema?.properties ?? {}).map(([name, field]) => ({
    name,
    schema: field,
    required: schema?.required?.includes(name) ?? false,
  }));

/** What can be chosen, with its title; none for a field that is typed into. */
export function choicesOf({
  enum: plain,
  enumNames,
  oneOf,
  items,
}: FieldSchema): [value: string, title: string][] {
  const titled = oneOf ?? items?.anyOf;
  if (titled) return titled.map(({ const: value, title }) => [value, title ?? value]);
  return (plain ?? items?.enum ?? []).map((value, index) => [value, enumNames?.[index] ?? value]);
}

/** Several choices are held as a JSON list. */
export function chosenOf(value: string): string[] {
  try {
    const chosen: unknown = JSON.parse(value);
    return Array.isArray(chosen) ? chosen.map(String) : [];
  } catch {
    return [];
  }
}

export const initialValues = (fields: readonly FormField[]): FieldValues =>
  Object.fromEntries(
    fields.map(({ name, schema }) => {
      const empty = schema.type === "boolean" ? "false" : "";
      const { default: start } = schema;
      const text = Array.isArray(start) ? JSON.stringify(start) : String(start);
      return [name, start === undefined || start === null ? empty : text];
    }),
  );

function coerce({ type }: FieldSchema, value: string): unknown {
  if (type === "boolean") return value === "true";
  if (type === "array") return chosenOf(value);
  if (type !== "number" && type !== "integer") return value;
  const number = value.trim() === "" ? Number.NaN : Number(value);
  if (!Number.isFinite(number)) return undefined;
  return type === "integer" ? Math.trunc(number) : number;
}

/** What is empty, or no number where one is wanted, is left out. */
export function coerceElicitationContent(
  fields: readonly FormField[],
  values: FieldValues,
): Record<string, unknown> {
  return Object.fromEntries(
    fields
      .filter(({ name }) => values[name])
      .map(({ name, schema }) => [name, coerce(schema, values[name] as string)])
      .filter(([, value]) => value !== undefined),
  );
}
