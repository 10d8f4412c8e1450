/** Mail to whoever asked for help. */
import { messageOf } from "../../../../src/lib/messageOf.ts";
import type { Services } from "../../../group.ts";
import { RETRY_LETTER } from "../../../jobs/jobs.ts";
import { notify } from "../../../notifications/notifications.ts";
import { failure, PassingFailure } from "../../../shared/errors.ts";
import { proposeArticles } from "../articles.ts";
import { addComment, type NewComment, setEmailState } from "../comments.ts";
import { getIssue, type Issue } from "../issues.ts";
import { ownerOf } from "../projects.ts";
import { addressOf, helpPageOf, readDesk } from "./settings.ts";
import { threadOf } from "./threads.ts";

/** Fails with a sentence when it can't be sent. An answer to it comes back to the issue. */
async function mailRequester(services: Services, issue: Issue, id: string, text: string): Promise<void> {
  const { db, mail } = services;
  // The token goes into the reply address, and by it defineDeskMail finds the issue again,
  // whatever the subject of the answer says.
  const { token, last_message_id } = threadOf(db, issue.id);
  await mail.send({
    id,
    to: issue.requester_email ?? "",
    replyTo: addressOf(services, readDesk(db, issue.project_id), token),
    subject: `Re: ${issue.title}`,
    text: `${text}\n\n-- \n${issue.key}`,
    ...(last_message_id && { inReplyTo: last_message_id }),
  });
}

/** A comment that goes out as a mail as well. What can't be sent stays as a comment that says so. */
export async function answerRequester(services: Services, issue: Issue, comment: NewComment): Promise<void> {
  // Checked before anything is stored, so a refused call leaves no comment behind.
  if (!issue.requester_email) throw failure(409, "Nobody has asked for this by mail.");
  // Failed until it is sent: the process may end in between.
  const id = addComment(services.db, issue.id, { ...comment, public: true, email_state: "failed" });
  await sendComment(services, issue, id, comment.body);
}

/**
 * The input carries the text itself, so a later try sends what the first one tried to send.
 */
const ANSWER = "it-answer";
interface Answer {
  issueId: string;
  commentId: string;
  text: string;
}

/**
 * Needs a comment that is already stored as "failed". It ends as "sent", stays "failed" after a
 * lasting error, or becomes null while a job tries again. A failed sending isn't thrown on, so the
 * caller finds the outcome in email_state.
 */
export async function sendComment(services: Services, issue: Issue, id: string, text: string) {
  const { db, jobs } = services;
  try {
    await mailRequester(services, issue, id, text);
    setEmailState(db, id, "sent");
  } catch (error) {
    console.error(`[control-plane] ${issue.key} wasn't answered:`, messageOf(error));
    // Another try helps only against a passing failure. With others the state from before the try
    // stands.
    if (!(error instanceof PassingFailure)) return;
    // Both or neither: a state of null without a job would wait for a mail that nobody sends.
    db.transaction(() => {
      const { id: accountId, tenantId } = ownerOf(db, issue.project_id);
      setEmailState(db, id, null);
      jobs.start(ANSWER, { accountId, tenantId, input: { issueId: issue.id, commentId: id, text } });
    });
  }
}

/** For answers that the mail server didn't take at once. */
export function defineAnswers(services: Services): void {
  const { db, jobs } = services;
  // An error from mailRequester passes through to the job, which leads to the next try. An issue
  // that is gone by then ends the job quietly.
  const send = async ({ input: { issueId, commentId, text } }: { input: Answer }) => {
    const issue = getIssue(db, issueId);
    if (!issue) return;
    await mailRequester(services, issue, commentId, text);
    setEmailState(db, commentId, "sent");
  };
  jobs.define(ANSWER, send, {
    retryAfter: RETRY_LETTER,
    // Nobody is waiting for a response by now, so the owner of the project is told, in whose name
    // sendComment started the job.
    onFailure({ issueId, commentId }, body, { accountId }) {
      const issue = getIssue(db, issueId);
      if (!issue) return;
      setEmailState(db, commentId, "failed");
      const title = `${issue.requester_email} didn't get the answer to ${issue.key}`;
      notify(db, accountId, { title, body, target: { module: "manage", kind: "issue", id: issueId } });
    },
  });
}

/** Tells that a request has arrived, with the articles that may answer it. */
export function defineReceipts(services: Services): void {
  const { db, jobs } = services;
  // Runs as a job, so filing a request doesn't wait for the mail server.
  const sendReceipt = async ({ id, input }: { id: string; input: { issueId: string } }) => {
    const issue = getIssue(db, input.issueId);
    if (!issue) return;
    const page = helpPageOf(services, readDesk(db, issue.project_id));
    const articles = proposeArticles(db, issue.project_id, `${issue.title}\n${issue.description}`);
    // With a help page the mail carries links, as page/articles/id; without one the reader
    // couldn't open them, so the whole article stands in the mail.
    const help = articles.map(({ id, title, body }) =>
      page ? `${title}\n${page}/articles/${id}` : `${title}\n\n${body}`,
    );
    // Without fitting articles the receipt is the first sentence alone, with no heading over an
    // empty list.
    const text = [
      `Your request has arrived as ${issue.key}. Answer this mail to add something.`,
      ...(help.length ? ["This may help until then:", ...help] : []),
    ].join("\n\n");
    // A receipt has no comment, so the mail takes the id of the job.
    await mailRequester(services, issue, id, text);
  };
  jobs.define("it-receipt", sendReceipt, {
    retryAfter: RETRY_LETTER,
    // There is no comment whose email_state could show the failure, so the notification has to
    // tell it.
    onFailure({ issueId }, body, { accountId }) {
      const issue = getIssue(db, issueId);
      if (issue)
        notify(db, accountId, {
          title: `${issue.requester_email} got no receipt for ${issue.key}`,
          body,
          target: { module: "manage", kind: "issue", id: issueId },
        });
    },
  });
}
