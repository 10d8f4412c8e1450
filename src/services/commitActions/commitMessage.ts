/** Texts that a model writes about changes, and what stands in for them. */
import { withoutCodeFence } from "../../lib/modelText.ts";
import { lastSegment } from "../../lib/paths.ts";
import { chatOnce } from "../cloud/chat.ts";
import { getBranchDiff, getStagedOrHeadDiff } from "../git/diff.ts";
import type { GitStatus } from "../git/status.ts";
import { loadSettings } from "../settings/appSettings.ts";

/**
 * Collects a diff, cuts it to a fixed number of characters and has a model describe it, either as
 * a commit message or as a pull request's title and body. Commit messages have a fallback built
 * from the changed paths, so a failing model doesn't hold up a commit. Pull request texts have
 * none: errors reach the caller, and an empty diff gives empty texts.
 */
const MAX_COMMIT_DIFF = 12_000;
const MAX_PULL_REQUEST_DIFF = 16_000;

const COMMIT_INSTRUCTION =
  "You write git commit messages. For the unified diff that you are given, reply with one concise Conventional-Commits message: a subject line of the form type(scope): summary, at most 72 characters, in the imperative mood; optionally a blank line and one to three short bullet points. Reply with the message alone: no code fences, no preamble.";
const PULL_REQUEST_INSTRUCTION =
  'You write GitHub pull request descriptions. For the unified diff that you are given, reply with a short title line, a blank line, and a Markdown body with a section "## Summary" of two to four bullets and a section "## Testing". Reply with nothing else and use no code fences.';

async function describeDiff(instruction: string, diff: string): Promise<string> {
  // Without changes the model isn't asked at all, and callers read the empty string as "nothing
  // written".
  if (!diff.trim()) return "";
  const answer = await chatOnce([
    { role: "system", content: instruction },
    { role: "user", content: `Diff:\n\n${diff}` },
  ]);
  // The instructions forbid code fences, but a model may add them anyway.
  return withoutCodeFence(answer);
}

/** "" when nothing has changed. */
export const generateCommitMessage = async (root?: string): Promise<string> =>
  describeDiff(COMMIT_INSTRUCTION, (await getStagedOrHeadDiff(root)).slice(0, MAX_COMMIT_DIFF));

export function fallbackCommitMessage({ changes }: Pick<GitStatus, "changes">): string {
  // Up to three files are named, as in "Update a.ts, b.ts"; four give "Update 4 files". With no
  // changes the empty list of names is filtered out, which leaves "Update" without a trailing
  // space.
  if (changes.length > 3) return `Update ${changes.length} files`;
  return ["Update", changes.map(({ path }) => lastSegment(path)).join(", ")].filter(Boolean).join(" ");
}

export async function commitMessageFor(status: GitStatus, root?: string): Promise<string> {
  const written =
    loadSettings().commitMessageSource === "ai" ? await generateCommitMessage(root).catch(() => "") : "";
  // Three cases end in the fallback: another message source in the settings, a failed request, and
  // an empty answer.
  return written || fallbackCommitMessage(status);
}

/** Of what is uncommitted; right after a commit, of all that the branch adds. */
export async function generatePullRequestText(root?: string): Promise<{ title: string; body: string }> {
  const uncommitted = await getStagedOrHeadDiff(root);
  // The branch is compared only when the first diff is blank, so uncommitted work hides commits
  // already made on the branch.
  const diff = uncommitted.trim() ? uncommitted : (await getBranchDiff(root)).diff;
  const text = await describeDiff(PULL_REQUEST_INSTRUCTION, diff.slice(0, MAX_PULL_REQUEST_DIFF));
  const [first = "", ...rest] = text.split("\n");
  // A single line, or no text at all, becomes the title as it stands.
  if (rest.length === 0) return { title: text, body: "" };
  // "## Add search" yields the title "Add search", and trimming the rest removes the blank line
  // that separates it from the body.
  return { title: first.replace(/^#+\s*/, "").trim(), body: rest.join("\n").trim() };
}
