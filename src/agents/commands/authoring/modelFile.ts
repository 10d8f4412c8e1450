/** Files that a model writes at the user's word. */
import { documentInText } from "../../../lib/modelText.ts";
import { chatOnce } from "../../../services/controlPlane/chat.ts";
import { writeFile } from "../../../services/orchestrator/index.ts";

/** The model's answer without a fence around it. Throws when there is none: it would empty a file. */
async function askForText(system: string, user: string): Promise<string> {
  const answer = await chatOnce([
    { role: "system", content: system },
    { role: "user", content: user },
  ]);
  const text = documentInText(answer);
  if (!text) throw new Error("The model answered with no text, so nothing was written. Try again.");
  return text;
}

/** Replaces the file. Answers what to tell the user. */
export async function authorFileWithModel(system: string, user: string, path: string): Promise<string> {
  const text = await askForText(system, user);
  await writeFile(path, `${text}\n`);
  return `Created ${path}`;
}
