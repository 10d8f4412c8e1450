import path from "node:path";
import { projectOf } from "../../src/lib/agentWorktrees.ts";
import { RequestError } from "../requestError.ts";
import { changeText } from "../workspace/files.ts";
import { isReallyInside } from "../workspace/roots.ts";

const PERMISSIONS_FILE = ".tarnwick/permissions.json";

/** `text` is null when there is no file yet. Refuses one that can't be read: the deny rules in it would be lost. */
function withAllowRules(text: string | null, rules: readonly string[]): string {
  let stored: unknown;
  try {
    stored = JSON.parse(text ?? "{}");
  } catch {
    stored = null;
  }
  if (typeof stored !== "object" || stored === null || Array.isArray(stored))
    throw new RequestError(
      409,
      `${PERMISSIONS_FILE} is not valid JSON, so the rule was not added. Mend the file first.`,
    );
  const { terminal } = stored as { terminal?: { allow?: unknown } };
  const before = Array.isArray(terminal?.allow) ? terminal.allow : [];
  const allow = [...new Set([...before, ...rules.map((rule) => rule.trim()).filter(Boolean)])];
  return `${JSON.stringify({ ...stored, terminal: { ...terminal, allow } }, null, 2)}\n`;
}

/** Keeps commands that the user always allows with the project. */
export async function allowInProject(root: string, rules: readonly string[]): Promise<void> {
  const project = projectOf(root);
  const file = path.join(project, PERMISSIONS_FILE);
  // A branch may bring a link to the user's own rules, which hold in every project.
  if (!isReallyInside(project, file))
    throw new RequestError(403, `${PERMISSIONS_FILE} leads out of the project, so the rule was not added.`);
  await changeText(file, PERMISSIONS_FILE, (text) => withAllowRules(text, rules));
}
