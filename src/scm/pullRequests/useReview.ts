import { useDraft } from "../../app/useDraft.ts";
import type { Work } from "../../app/work/useWork.ts";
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
  const { number: n, url } = detail;
  const [draft, setDraft] = useDraft(`review of ${url}`, NOTHING);
  const change = (next: Partial<Draft>) => setDraft((now) => ({ ...now, ...next }));
  const send = async (...args: Parameters<Work["run"]>) => {
    const ok = await work.run(...args);
    // GitHub may have taken it all the same, and only the answer got lost.
    if (!ok) void onChanged();
    return ok;
  };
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
      const { text: body, pending } = draft;
      const review = { url, event, body, comments: [...pending] };
      if (await send(() => submitReview(review, root), "Review submitted.")) {
        // What was written meanwhile belongs to the next one.
        setDraft((now) => ({
          text: now.text === body ? "" : now.text,
          pending: now.pending.filter((one) => !pending.some((sent) => sameValue(one, sent))),
        }));
        await onChanged();
      }
    },
    draftByModel() {
      const write = async () => {
        change({ text: await draftAiReview(detail, root) });
        return { ok: true, output: "" };
      };
      void work.run(write, "AI review drafted — edit and submit below.", "Generating AI review…");
    },
  };
}
