function argValueText(value: unknown): string {
  if (typeof value === "string") return value;
  if (value === null) return "null";
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

/** What a tool is called with, ready to be listed. */
export const argEntries = (args: unknown): [name: string, value: string][] =>
  typeof args === "object" && args !== null
    ? Object.entries(args).map(([name, value]) => [name, argValueText(value)])
    : [];
