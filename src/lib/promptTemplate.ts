/** Prompts with fields, written as {{name}}. */
const FIELD = /\{\{\s*([a-z][\w .-]{0,40}?)\s*\}\}/gi;

/** The names of the fields, each once, in order of first appearance. */
export const templateFields = (template: string): string[] => [
  ...new Set(Array.from(template.matchAll(FIELD), ([, name = ""]) => name)),
];

/** A field without a value stays as it was written. */
export const fillTemplate = (template: string, values: Readonly<Record<string, string>>): string =>
  template.replace(FIELD, (mark, name: string) => (Object.hasOwn(values, name) && values[name]) || mark);
