/** Words for a pull request. */
import { buildSettings } from "../../lib/buildSettings.ts";
import { titledInText } from "../../lib/modelText.ts";
import { chatAbout } from "../controlPlane/chat.ts";
import { loadSettings } from "../settings/appSettings.ts";
import { getBranchDiff, getNextCommitDiff } from "./diff.ts";

const MAX_DIFF = 16_000;

const INSTRUCTION =
  'You write GitHub pull request descriptions. For the given unified diff, reply with a short title line, a blank line, and a Markdown body with a section "## Summary" of two to four bullets and a section "## Testing". Nothing else: no code fences, no preamble.';

/** Of what is uncommitted; right after a commit, of all that the branch adds. Empty texts without changes. */
export async function generatePullRequestText(root?: string): Promise<{ title: string; body: string }> {
  const uncommitted = await getNextCommitDiff(root);
  const diff = uncommitted.trim() ? uncommitted : (await getBranchDiff(root)).diff;
  if (!diff.trim()) return { title: "", body: "" };
  const answer = await chatAbout(MAX_DIFF, (most) => [
    { role: "system", content: INSTRUCTION },
    { role: "user", content: `Diff:\n\n${diff.slice(0, most)}` },
  ]);
  return splitPullRequestText(titledInText(answer));
}

function splitPullRequestText(text: string): { title: string; body: string } {
  const [title = "", ...body] = text.split("\n");
  return { title: title.replace(/^#+\s*/, "").trim(), body: body.join("\n").trim() };
}

/** Says who made the pull request, when the user wants that. */
export function addPrAttribution(body: string): string {
  const footer = `🪡 Made with [Tarnwick](${buildSettings.webAppBase})`;
  if (!loadSettings().prAttribution || body.includes(footer)) return body;
  return body.trim() ? `${body.trimEnd()}\n\n---\n${footer}` : footer;
}
