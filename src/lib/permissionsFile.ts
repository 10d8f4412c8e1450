/** The file in which a project keeps the commands that the user always allows, written by the UI and for agents. */
export const PERMISSIONS_FILE = ".tarnwick/permissions.json";

/**
 * The file's text with further allow rules; `text` is null when there is none yet. Throws for one that can't be
 * read: the deny rules in it would be lost.
 */
export function withAllowRules(text: string | null, rules: readonly string[]): string {
  let stored: unknown;
  try {
    stored = JSON.parse(text ?? "{}");
  } catch {
    stored = null;
  }
  if (typeof stored !== "object" || stored === null || Array.isArray(stored))
    throw new Error(`${PERMISSIONS_FILE} is not valid JSON, so the rule was not added. Mend the file first.`);
  const { terminal } = stored as { terminal?: { allow?: unknown } };
  const before = Array.isArray(terminal?.allow) ? terminal.allow : [];
  const allow = [...new Set([...before, ...rules.map((rule) => rule.trim()).filter(Boolean)])];
  return `${JSON.stringify({ ...stored, terminal: { ...terminal, allow } }, null, 2)}\n`;
}
