/*
 * Shows one loaded pull request: its head, actions, checks and verdicts, prompts for the agent,
 * three tabs and the review bar. One `work` is made here and handed to both the actions and the
 * review, so they have `busy` and the note in common. `review` lives here too, above the tabs, and
 * so outlasts a change of tab. `onChanged` makes the parent pass a new `pullRequest`, while this
 * component and its state stay.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { NoteLine } from "../../app/work/NoteLine.tsx";
import { useWork } from "../../app/work/useWork.ts";
import { LineCount } from "../../conversation/steps/LineCount.tsx";
import { addToChat } from "../../services/addToChat.ts";
import type { PullRequestCheck } from "../../services/git/pullRequests.ts";
import { Tabs } from "../controls/Tabs.tsx";
import { CommitsTab } from "./CommitsTab.tsx";
import { FilesTab } from "./FilesTab.tsx";
import type { LoadedPullRequest } from "./loadPullRequest.ts";
import { PullRequestActions } from "./PullRequestActions.tsx";
import { PullRequestTimeline } from "./PullRequestTimeline.tsx";
import { promptPills } from "./prompts.ts";
import { ReviewBar } from "./ReviewBar.tsx";
import { inWords, latestReviewPerAuthor, verdictInWords } from "./reviews.ts";
import { useReview } from "./useReview.ts";

interface DetailProps {
  pullRequest: LoadedPullRequest;
  /** Reads the pull request again. */
  onChanged(): Promise<void>;
  onListChanged(): void;
}

export function PullRequestDetailView({ pullRequest, onChanged, onListChanged }: DetailProps) {
  const { root, detail, files, reviews, conversation, commits } = pullRequest;
  // A missing value is not the same as an empty list: without `checks` a banner says that they
  // can't be seen, while an empty list just gives no chips.
  const { checks } = detail;
  const work = useWork();
  const review = useReview(pullRequest, work, onChanged);
  // The keys are also the type of `tab`, so a new entry needs its own branch in the tab panel
  // below. Reviews count as conversation because the timeline shows both: 3 comments and 2 reviews
  // read “Conversation (5)”.
  const tabs = {
    files: `Files (${files.length})`,
    commits: `Commits (${commits.length})`,
    conversation: `Conversation (${conversation.length + reviews.length})`,
  };
  // Only the selected tab is mounted, so state inside a tab, such as the file chosen in
  // `FilesTab`, starts anew after a switch.
  const [tab, setTab] = useState<keyof typeof tabs>("files");
  return (
    <article className="prs-detail" aria-label={`#${detail.number} ${detail.title}`}>
      <header className="prs-head">
        <h3 className="selectable">
          {detail.isDraft && <span className="prs-badge">Draft</span>}
          <span className={`prs-badge is-${detail.state.toLowerCase()}`}>{detail.state}</span>#{detail.number}{" "}
          {detail.title}
        </h3>
        <p>
          {detail.changedFiles || files.length} Files Changed
          <LineCount add={detail.additions} del={detail.deletions} />
          {detail.reviewDecision && <span>{inWords(detail.reviewDecision)}</span>}
        </p>
      </header>
      <PullRequestActions
        detail={detail}
        root={root}
        work={work}
        onAiReview={review.draftByModel}
        onChanged={onChanged}
        onListChanged={onListChanged}
      />
      {(checks?.length || reviews.length > 0) && (
        <div className="prs-chips">
          {checks?.map((check, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: several checks can have one name
            <CheckChip key={index} check={check} />
          ))}
          {latestReviewPerAuthor(reviews).map(({ author, state }) => (
            <span key={author} className={`prs-chip is-${state.toLowerCase()}`}>
              {author} · {verdictInWords(state)}
            </span>
          ))}
        </div>
      )}
      {!checks && <p className="prs-banner">GitHub doesn’t show its checks to your sign-in.</p>}
      {detail.state === "OPEN" && detail.reviewDecision === "REVIEW_REQUIRED" && (
        <p className="prs-banner">
          Review required before this can merge. Approve, request changes or comment at the bottom of the
          Conversation tab.
        </p>
      )}
      <div className="prs-pills">
        {promptPills(detail).map(({ label, prompt }) => (
          <Button
            key={label}
            icon="sparkles"
            data-tip="Send to the agent chat"
            onClick={() => {
              addToChat(prompt, root);
              // Written straight to the shared note, where it replaces what the last action left.
              // Nothing goes through `work.run` here, so the buttons stay enabled.
              work.setNote({ kind: "info", text: "Added to the agent chat." });
            }}
          >
            {label}
          </Button>
        ))}
      </div>
      <Tabs tabs={tabs} selected={tab} onSelect={setTab} />
      <NoteLine note={work.note} onDismiss={() => work.setNote(null)} />
      <div className="prs-tab" role="tabpanel">
        {tab === "files" && <FilesTab pullRequest={pullRequest} review={review} busy={work.busy} />}
        {tab === "commits" && <CommitsTab root={root} commits={commits} review={review} busy={work.busy} />}
        {tab === "conversation" && (
          <PullRequestTimeline
            detail={detail}
            reviews={reviews}
            comments={conversation}
            busy={work.busy}
            onComment={review.commentOnAll}
          />
        )}
      </div>
      <ReviewBar review={review} busy={work.busy} />
    </article>
  );
}

/** What keeps a pull request from being merged. "ERROR": of a commit's status, which has no conclusion. */
const FAILED = ["FAILURE", "ERROR", "TIMED_OUT", "CANCELLED", "STARTUP_FAILURE", "ACTION_REQUIRED"];

/**
 * Failures of different kinds share one look: `TIMED_OUT` and `CANCELLED` both get `is-failure`,
 * and the tooltip keeps the exact word.
 */
function CheckChip({ check: { name, state, conclusion } }: { check: PullRequestCheck }) {
  // The conclusion says more than the state, so it wins where there is one. `COMPLETED` with
  // `FAILURE` gives `FAILURE`; `IN_PROGRESS` with a null conclusion gives `IN_PROGRESS`.
  const result = conclusion ?? state;
  // Has to be tested before `isDone` when the icon is chosen: a failed check can be `COMPLETED` as
  // well and would otherwise get the check mark.
  const hasFailed = FAILED.includes(result);
  // A commit's status is done at `SUCCESS`, a check run at `COMPLETED`. A completed run with the
  // conclusion `SKIPPED` therefore gets the check mark too, with the class `is-skipped`. What has
  // neither failed nor finished shows a dot.
  const isDone = result === "SUCCESS" || state === "COMPLETED";
  return (
    <span
      className={`prs-chip is-${hasFailed ? "failure" : result.toLowerCase()}`}
      data-tip={`${name}: ${conclusion ?? state}`}
    >
      {hasFailed ? <Icon name="x" size={12} /> : isDone ? <Icon name="check" size={12} /> : <span>•</span>}
      {name}
    </span>
  );
}
