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

export const initialValues = (fields: readonly FormField[]): FieldValues =>
  Object.fromEntries(
    fields.map(({ name, schema }) => {
      const empty = schema.type === "boolean" ? "false" : "";
      return [name, schema.default === undefined || schema.default === null ? empty : String(schema.default)];
    }),
  );

function coerce({ type }: FieldSchema, value: string): unknown {
  if (type === "boolean") return value === "true";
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
