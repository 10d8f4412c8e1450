/** What stands in braces in JSON: no list, and not nothing. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** An empty record for whatever is none. */
export const recordOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});
