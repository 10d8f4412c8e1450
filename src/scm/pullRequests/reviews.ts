/*
 * Reduces the reviews of a pull request to one verdict for each author, and puts states into words
 * for display. The reviews may come in any order, as their times are compared.
 */
import type { PullRequestReview } from "../../services/git/reviews.ts";

interface Verdict {
  author: string;
  state: string;
}

/** What each reviewer says by now. A comment after an approval leaves the approval standing. */
export function latestReviewPerAuthor(
  reviews: readonly Pick<PullRequestReview, "author" | "state" | "submittedAt">[],
): Verdict[] {
  const kept = new Map<string, (typeof reviews)[number]>();
  for (const review of reviews) {
    const { author, state, submittedAt } = review;
    const before = kept.get(author);
    // For equal times the one later in the list wins.
    if (state === "PENDING" || (before && submittedAt < before.submittedAt)) continue;
    // APPROVED, then COMMENTED keeps APPROVED; two comments in a row keep the second.
    if (before && state === "COMMENTED" && before.state !== "COMMENTED") continue;
    kept.set(author, review);
  }
  return [...kept.values()].map(({ author, state }) => ({ author, state }));
}

/** "REVIEW_REQUIRED" → "review required" */
export const inWords = (state: string): string => state.toLowerCase().replaceAll("_", " ");

const VERDICTS = ["APPROVED", "CHANGES_REQUESTED"];
/**
 * CHANGES_REQUESTED gives “changes requested”; a state not in `VERDICTS` gives “commented”.
 */
export const verdictInWords = (state: string): string =>
  VERDICTS.includes(state) ? inWords(state) : "commented";
