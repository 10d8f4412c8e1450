import { chatAbout } from "../../services/controlPlane/chat.ts";
import { getPullRequestDiff } from "../../services/git/pullRequests.ts";

const MAX_DIFF = 18_000;

export const REVIEW_INSTRUCTION =
  "You are a senior code reviewer. Give concise, actionable Markdown feedback on the pull request diff: a one-line summary, then bullet points on correctness, security and style concerns, each referring to its file path and line context. Be specific, and don't restate the diff.";

/** A review for the user to edit and submit. */
export async function draftAiReview(
  { number, title }: { number: number; title: string },
  root: string,
): Promise<string> {
  const diff = await getPullRequestDiff(number, root);
  if (!diff.trim()) throw new Error("The diff of this pull request could not be read.");
  return chatAbout(MAX_DIFF, (most) => [
    { role: "system", content: REVIEW_INSTRUCTION },
    { role: "user", content: `PR #${number}: ${title}\n\nDiff:\n\n${diff.slice(0, most)}` },
  ]);
}
