/*
 * Has a chat model write a review of a pull request's diff. `chatAbout` gets a limit and a
 * function that builds the messages for the length it allows, and that function notes which part
 * of the diff it used. If that part isn't the whole diff, a sentence on its extent is added to the
 * review.
 */
import { chatAbout } from "../../services/controlPlane/chat.ts";
import { getPullRequestDiff } from "../../services/git/pullRequests.ts";

const MAX_DIFF = 18_000;

export const REVIEW_INSTRUCTION =
  "You are a senior code reviewer. Give concise, actionable Markdown feedback on the pull request diff: a one-line summary, then bullet points on correctness, security and style concerns, each referring to its file path and line context. Be specific, and don't restate the diff.";

/** A review for the user to edit and submit. It says how far it goes where the changes are too long for one. */
export async function draftAiReview(
  { number, title }: { number: number; title: string },
  root: string,
): Promise<string> {
  const diff = await getPullRequestDiff(number, root);
  if (!diff.trim()) throw new Error("The diff of this pull request could not be read.");
  let seen = "";
  // The cut is noted here because `most` is decided by `chatAbout`; if it asks more than once, the
  // last cut counts.
  const review = await chatAbout(MAX_DIFF, (most) => {
    seen = diff.slice(0, most);
    return [
      { role: "system", content: REVIEW_INSTRUCTION },
      { role: "user", content: `PR #${number}: ${title}\n\nDiff:\n\n${seen}` },
    ];
  });
  return seen === diff ? review : `${review}\n\n${extentOf(seen)}`;
}

function extentOf(seen: string): string {
  // The last header within the cut names the file in which it ends. Without a header the sentence
  // names no file.
  const file = [...seen.matchAll(/^diff --git .* b\/(.+)$/gm)].at(-1)?.[1];
  return `*This is about the beginning of the changes${file ? `, up to \`${file}\`` : ""}: they are too long for one review.*`;
}
