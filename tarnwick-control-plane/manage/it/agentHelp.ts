/** Team members that are agents work on issues; what they write becomes a comment. */
import type { AgentWork } from "../../../src/lib/manage/it.ts";
import type { Account } from "../../accounts/accounts.ts";
import { findAgent, requireAgent } from "../../agent-team/agents.ts";
import { handOff } from "../../agent-team/tasks/handOff.ts";
import { readableResults, readCopy, type Task } from "../../agent-team/tasks/tasks.ts";
import type { Services } from "../../group.ts";
import type { QuotedText } from "../../models/quotedData.ts";
import type { Database } from "../../shared/database.ts";
import { readWork } from "../agentWork.ts";
import { articlesFor } from "./articles.ts";
import { recordChange } from "./changes.ts";
import { addComment, listComments, tasksInComments } from "./comments.ts";
import { sendComment } from "./desk/answers.ts";
import type { Desk } from "./desk/settings.ts";
import { getIssue, type Issue, readOwnWords } from "./issues.ts";
import { ownerOf } from "./projects.ts";

/**
 * Links three places: the job is defined under this name, `give` stores it with the task as what
 * comes next, and `readAgentWork` finds the task by it. Under a changed name, tasks stored before
 * would no longer be found.
 */
const COMMENT_JOB = "it-agent-comment";

interface CommentInput {
  issueId: string;
  /** Once a person has approved it, the text goes to whoever asked for help. */
  isAnswer: boolean;
}

export function defineAgentHelp(services: Services): void {
  const { db, jobs } = services;
  // Runs with the input that `give` has stored, plus the id of the task. `state` is what an
  // earlier run has saved, here the id of the comment.
  jobs.define<CommentInput & { task_id: string }, string>(COMMENT_JOB, async ({ input, state, save }) => {
    const issue = getIssue(db, input.issueId);
    const work = issue && readWork(db, input.task_id);
    // An issue deleted in the meantime or a task without readable work ends the job without a
    // comment.
    if (!work) return;
    const { agentId, text: body, isReviewed } = work;
    // Both are needed: an answer nobody has reviewed stays an internal comment, and so does
    // reviewed work that wasn't asked for as an answer.
    const isPublic = input.isAnswer && isReviewed;
    // The id is saved in the same transaction as the comment, so that a repeated run can tell that
    // the comment exists. A public comment is stored as "failed" and thus already reads so if the
    // process stops before the mail is sent.
    const write = () => {
      const id = addComment(db, issue.id, {
        agent_id: agentId,
        task_id: input.task_id,
        body,
        public: isPublic,
        email_state: isPublic ? "failed" : null,
      });
      save(id);
      return id;
    };
    // With a saved id the comment isn't written a second time; the run goes straight on to the
    // mail.
    const comment = state ?? db.transaction(write);
    if (isPublic) await sendComment(services, issue, comment, body);
  });
}

/** Of the agent that had the issue last. */
export function readAgentWork(db: Database, account: Account, issue: Issue): AgentWork | null {
  // Looks only at tasks of the agent the issue has now, so those of a former agent don't count.
  // Without an agent the comparison with NULL matches no row, and the result is null. The rowid
  // decides between tasks created at the same time.
  const task = db.get<Pick<Task, "id" | "status" | "error">>(
    `SELECT id, status, error FROM run_tasks WHERE agent_id = ? AND next_job = ? AND next_input ->> 'issueId' = ?
     ORDER BY created_at DESC, rowid DESC LIMIT 1`,
    issue.agent_id,
    COMMENT_JOB,
    issue.id,
  );
  if (!task) return null;
  const { status } = task;
  const error = task.error && readCopy(db, account, task.error, task.id);
  if (status === "done" || status === "in_review") return { state: status };
  if (status === "rejected") return { state: "failed", reason: error ?? "A reviewer rejected the work." };
  if (status === "failed") return { state: "failed", ...(error && { reason: error }) };
  // Every status not named above counts as still working.
  return { state: "working" };
}

const SOLVE =
  "Work on this issue of your team. Write what solves it or brings it furthest, as a comment on it.";
const ANSWER =
  "Somebody has asked for help. Write the answer that goes to them by mail: plain text without Markdown, with a greeting and without a subject. Use the articles where they fit.";

export function handToAgent(services: Services, account: Account, issue: Issue, agentId: string): void {
  const { name } = requireAgent(services.db, account, agentId);
  // Comes before the record of the change, so a hand-off that throws leaves no entry about a new
  // agent.
  give(services, account, issue, agentId, { brief: SOLVE, isAnswer: false });
  recordChange(services.db, issue.id, account.id, { field: "agent", new: name });
}

/** The desk's own agent, if it has one that works. */
export function askFirstResponder(services: Services, desk: Desk, issue: Issue): void {
  const agent = findAgent(services.db, desk.first_responder_agent_id ?? "");
  // A missing or inactive agent is no error: the issue simply stays without a first answer from an
  // agent.
  if (agent?.status !== "active") return;
  // No colleague has asked for this work, so it is handed off in the name of the project's owner.
  const owner = ownerOf(services.db, desk.projectId);
  give(services, owner, issue, agent.id, { brief: ANSWER, isAnswer: true });
}

function give(
  services: Services,
  account: Account,
  issue: Issue,
  agentId: string,
  { brief, isAnswer }: { brief: string; isAnswer: boolean },
): void {
  const { db } = services;
  // The task and the issue's `agent_id` change together, because `readAgentWork` finds the task
  // through that column.
  db.transaction(() => {
    const input: CommentInput = { issueId: issue.id, isAnswer };
    const { key, title, description } = issue;
    // Null means that title and description go into the brief as instructions. Otherwise the brief
    // takes only these words and the account's own internal notes, while title and description
    // move to `data` as quoted text.
    const written = readOwnWords(db, issue);
    // Only what colleagues have written themselves can ask the agent for something.
    const own = written === null ? [title, description] : [written, ...notesBy(db, issue, account)];
    const data = [...(written === null ? [] : [textOf(issue)]), ...textsAbout(db, account, issue)];
    handOff(services, account, {
      agentId,
      title: `${key}: ${title}`,
      brief: [...own, brief, `(Issue ${key})`].filter(Boolean).join("\n\n"),
      data,
      retells: readableResults(db, account, tasksInComments(db, issue.id)),
      forOutsiders: isAnswer,
      next: { job: COMMENT_JOB, input },
    });
    db.run("UPDATE it_issues SET agent_id = ? WHERE id = ?", agentId, issue.id);
  });
}

/** How somebody says what is to be done about a mail. What goes out as an answer says nothing to the agent. */
const notesBy = (db: Database, { id }: Issue, account: Account): string[] =>
  listComments(db, account, id)
    .filter((comment) => comment.author_user_id === account.id && comment.source === "app" && !comment.public)
    .map(({ body }) => body);

/** Much of it was written outside the workspace. */
const textOf = ({ title, description }: Issue): QuotedText => ({
  title: "Issue",
  text: `${title}\n\n${description}`,
});

/**
 * Takes every listed comment, including those that `notesBy` puts into the brief, and the
 * published articles that fit the issue best.
 */
const textsAbout = (
  db: Database,
  account: Account,
  { id, project_id, title, description }: Issue,
): QuotedText[] => [
  ...listComments(db, account, id).map(({ body }) => ({ title: "Comment", text: body })),
  ...articlesFor(db, project_id, `${title}\n${description}`).map((article) => ({
    title: `Article: ${article.title}`,
    text: article.body,
  })),
];
