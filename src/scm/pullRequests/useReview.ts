/*
 * Holds the review that a user is writing and sends it, or single comments, to GitHub. Text and
 * pending comments form a draft kept under the pull request's URL, so they outlast a look at
 * another one. What goes to GitHub passes through `send`, and the pull request is read again after
 * a success as well as a failure. What was sent leaves the draft only after a success.
 */
import { useDraft } from "../../app/useDraft.ts";
import type { Work } from "../../app/work/useWork.ts";
import { readGithubRefusal } from "../../lib/githubRefusal.ts";
import { sameValue } from "../../lib/sameValue.ts";
import { addIssueComment } from "../../services/git/issues.ts";
import {
  addReviewComment,
  type NewReviewComment,
  type ReviewEvent,
  replyToReviewComment,
  submitReview,
} from "../../services/git/reviews.ts";
import { draftAiReview } from "./aiReview.ts";
import type { LoadedPullRequest } from "./loadPullRequest.ts";

export interface Review {
  /** The pull request's page. */
  url: string;
  /** What the user says of the whole change. */
  text: string;
  setText(text: string): void;
  /** Comments that go out with the review. */
  pending: readonly NewReviewComment[];
  addPending(comment: NewReviewComment): void;
  /** Answers whether the comment is on GitHub now. */
  postNow(comment: NewReviewComment): Promise<boolean>;
  reply(id: number, text: string): Promise<boolean>;
  commentOnAll(text: string): Promise<boolean>;
  submit(event: ReviewEvent): void;
  draftByModel(): void;
}

type Draft = Pick<Review, "text" | "pending">;
const NOTHING: Draft = { text: "", pending: [] };

export function useReview(
  { detail, root }: Pick<LoadedPullRequest, "detail" | "root">,
  work: Work,
  onChanged: () => Promise<void>,
): Review {
  const { number: n, url, headCommit } = detail;
  const [draft, setDraft] = useDraft(`review of ${url}`, NOTHING);
  const change = (next: Partial<Draft>) => setDraft((now) => ({ ...now, ...next }));
  /** What was written meanwhile belongs to the next review. */
  const endDraft = (comments: readonly NewReviewComment[], text?: string) =>
    setDraft((now) => ({
      text: now.text === text ? "" : now.text,
      pending: now.pending.filter((one) => !comments.some((sent) => sameValue(one, sent))),
    }));
  // Doesn't read again after a success, so that `submit` can end the draft first.
  const send = async (...args: Parameters<Work["run"]>) => {
    const ok = await work.run(...args);
    // GitHub may have taken it all the same, and only the answer got lost.
    if (!ok) void onChanged();
    return ok;
  };
  // For single writes. It resolves after the new read, so a field that waits for it closes when
  // the comment can already be in view.
  const run = async (...args: Parameters<Work["run"]>) => {
    const ok = await send(...args);
    if (ok) await onChanged();
    return ok;
  };
  return {
    ...draft,
    url,
    setText: (text) => change({ text }),
    addPending: (comment) => change({ pending: [...draft.pending, comment] }),
    postNow: (comment) => run(() => addReviewComment({ n, ...comment }, root), "Comment posted."),
    reply: (id, text) => run(() => replyToReviewComment(n, id, text, root), "Reply posted."),
    commentOnAll: (text) => run(() => addIssueComment(n, text, root), "Comment added."),
    async submit(event) {
      // Taken once at the start, so that `endDraft` can tell what was sent from what was added
      // meanwhile.
      const { text, pending } = draft;
      // With “newer” as the head, a comment made on “seen” isn't among these and is sent on its
      // own below.
      const comments = pending.filter(({ commit }) => commit === headCommit);
      const sendAll = async () => {
        const words = [text];
        // A review is of one commit.
        for (const comment of pending.filter((one) => !comments.includes(one))) {
          const sent = await addReviewComment({ n, ...comment }, root);
          // Taken out at once: if a later step fails, the next attempt doesn't post this comment
          // again.
          if (sent.ok) endDraft([comment]);
          // The author has replaced that commit: GitHub knows the line no more.
          else if (readGithubRefusal({ status: 0, text: sent.output }).kind === "other")
            words.push(`\`${comment.path}\`, line ${comment.line}: ${comment.body}`);
          else return sent;
        }
        const body = words.filter((part) => part.trim()).join("\n\n");
        // Everything went out as single comments, so a COMMENT review would have nothing in it and
        // isn't sent. An approval or a request for changes still goes out, as the event itself
        // says something.
        const isSaid = event === "COMMENT" && !body && comments.length === 0 && pending.length > 0;
        if (isSaid) return { ok: true, output: "" };
        return submitReview({ url, event, commit: headCommit, body, comments }, root);
      };
      if (await send(sendAll, "Review submitted.")) {
        // Also drops comments that went into the body. The text is cleared only if it is still the
        // one that was sent.
        endDraft(pending, text);
        await onChanged();
      }
    },
    draftByModel() {
      const write = async () => {
        // Replaces the text written so far, but leaves the pending comments. Nothing is submitted.
        change({ text: await draftAiReview(detail, root) });
        return { ok: true, output: "" };
      };
      void work.run(write, "AI review drafted — edit and submit below.", "Generating AI review…");
    },
  };
}
