export interface CommandText {
  /** As typed; commands are found in any letter case. */
  name: string;
  /** The rest as typed; may span lines. */
  args: string;
}

/** Reads "/name" and "/name anything"; null for every other text. */
export function parseCommandText(text: string): CommandText | null {
  const [, name, args = ""] = /^\/([\w?-]+)(?:\s+([\s\S]*))?$/.exec(text) ?? [];
  return name ? { name, args } : null;
}
