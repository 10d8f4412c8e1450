// @vitest-environment jsdom
import { configure, render, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterAll, beforeAll, expect, it } from "vitest";
import { getActiveIssue } from "../../services/git/activeIssue.ts";
import { type FakeGh, installFakeGh } from "../../services/testing/fakeGh.ts";
import {
  createRepository,
  git,
  startTestWorkspace,
  type TestWorkspace,
} from "../../services/testing/localService.ts";
import { PullRequestsView } from "./PullRequestsView.tsx";
import { latestReviewPerAuthor } from "./reviews.ts";

// The views wait for several commands in a row, which can take longer than the library's default
// of one second.
configure({ asyncUtilTimeout: 10_000 });
let workspace: TestWorkspace;
/**
 * Shared by all tests here. An answer stays until it is replaced, so the order of the tests
 * matters, and a test that changes a general answer may have to set it back.
 */
let gh: FakeGh;
let root: string;
beforeAll(async () => {
  workspace = await startTestWorkspace();
  gh = installFakeGh(workspace.folder);
  root = createRepository(workspace, "lighthouse", {});
  // Two entries, so that a test can leave #7 for #8 and come back.
  gh.answer("pr list", [PR, { ...PR, number: 8, title: "Other" }]);
  // Each has its own URL because the draft of a review is kept under it; with the same URL both
  // would share one draft.
  for (const number of [7, 8])
    gh.answer(`pr view ${number}`, { ...PR, number, url: `https://github.com/o/r/pull/${number}` });
  gh.answer("pr diff", DIFF);
  // Lists without an answer of their own, such as reviews and commits, are empty.
  gh.answer("api --paginate", []);
  // A thread on the old side: the answer names the remark by `in_reply_to_id`, so both belong
  // below the same row.
  gh.answer("api --paginate repos/{owner}/{repo}/pulls/7/comments", [
    { id: 1, path: "a.ts", line: 2, side: "LEFT", body: "Old remark", user: { login: "ada" } },
    { id: 2, in_reply_to_id: 1, path: "a.ts", line: 2, side: "LEFT", body: "Answer", user: { login: "bo" } },
  ]);
  // `line` is null, as for a comment on lines that have changed since, so it has no row in the
  // diff. It also has to be shown without a user.
  gh.answer("api --paginate repos/{owner}/{repo}/pulls/8/comments", [
    { id: 3, path: "a.ts", line: null, original_line: 2, side: "RIGHT", body: "Of before", user: null },
  ]);
});
afterAll(async () => {
  gh.restore();
  await workspace.close();
});

/**
 * May stand below `beforeAll`, whose callback runs only after the whole module has been evaluated.
 */
const PR = {
  number: 7,
  title: "Brighter",
  state: "OPEN",
  url: "",
  author: { login: "grace" },
  headRefName: "x",
  baseRefName: "main",
  statusCheckRollup: [{ name: "test", status: "COMPLETED", conclusion: "FAILURE" }],
};
/**
 * A review is sent to the `o/r` taken from the pull request's URL, while other calls leave
 * `{owner}/{repo}` to `gh`.
 */
const REVIEWS = "api --method POST repos/o/r/pulls/7/reviews";
const DIFF = "diff --git a/a.ts b/a.ts\n--- a/a.ts\n+++ b/a.ts\n@@ -1,2 +1,2 @@\n one\n-two\n+zwei\n";

/**
 * The row of a line in the diff. A thread on that line is expected in the row after it.
 */
const rowOf = (text: string) => screen.getByText(text).closest("tr") as HTMLElement;

it("shows threads on their side, and sends a review with the comments collected", async () => {
  const user = userEvent.setup();
  render(<PullRequestsView root={root} onClose={() => {}} />);
  await screen.findByText("Old remark");
  expect(rowOf("two").nextElementSibling?.textContent).toContain("Answer");
  expect(rowOf("zwei").nextElementSibling).toBeNull();
  // The one check in `PR` has the conclusion FAILURE, which is what adds this suggestion.
  expect(screen.getByRole("button", { name: "Fix failing checks" })).toBeTruthy();

  await user.click(within(rowOf("zwei")).getByRole("button", { name: "Comment on this line" }));
  await user.type(screen.getByRole("textbox", { name: "Comment" }), "Why German?");
  await user.click(screen.getByRole("button", { name: "Add to review" }));
  // The placeholder counts the pending comments, so finding the field also proves that the comment
  // was collected.
  await user.type(screen.getByPlaceholderText("Submit review with 1 pending comment…"), "Nearly");

  // What is half written waits while another pull request is looked at.
  await user.click(screen.getByText("#8 Other"));
  // #8 has an empty draft, so neither the text nor the comment of #7 may show up here.
  await screen.findByPlaceholderText("Overall review comment (optional)…");
  // It is shown, but outside the table of the diff.
  expect(screen.getByText("Of before").closest("tr")).toBeNull();
  await user.click(screen.getByText("#7 Brighter"));
  await screen.findByDisplayValue("Nearly");
  // The reason is in `errors`, while `message` is only general. The view has to show the reason.
  const errors = ["Can not request changes on your own pull request"];
  const refusal = JSON.stringify({ message: "Unprocessable Entity", errors });
  // Imitates `gh` on a refusal: the JSON of the response, then a line of its own, and the exit
  // code 1.
  gh.answer(REVIEWS, `${refusal}gh: Unprocessable Entity (HTTP 422)\n`, 1);
  await user.click(screen.getByRole("button", { name: "Request changes" }));
  await screen.findByText(/^Can not request changes on your own pull request\s+gh: Unprocessable/);
  expect(screen.getByDisplayValue("Nearly")).toBeTruthy();

  gh.answer(REVIEWS, "{}");
  // Drops the calls made so far, so that the search below can't find the refused attempt.
  gh.calls();
  await user.click(screen.getByRole("button", { name: "Request changes" }));
  await screen.findByText("Review submitted.");
  const sent = gh.calls().find((call) => call.includes("POST"));
  // There is no `commit_id` because `PR` names no head commit.
  expect(JSON.parse(sent?.at(-1) ?? "")).toEqual({
    event: "REQUEST_CHANGES",
    body: "Nearly",
    comments: [{ path: "a.ts", line: 2, side: "RIGHT", body: "Why German?" }],
  });
  // The placeholder without a count shows that both the text and the comment have left the draft.
  expect(screen.getByPlaceholderText("Overall review comment (optional)…")).toBeTruthy();
});

// In the first case GitHub still knows the older commit and takes the comment, so the review needs
// no body. In the second it refuses the comment, whose words then move into the body with file and
// line.
it.each([
  ["push", "{}", 0, ""],
  ["replace them", "gh: Validation Failed (HTTP 422)", 1, "`a.ts`, line 2: Why?"],
])("speaks of the commits that the user has seen, while others %s", async (_, answer, code, body) => {
  const user = userEvent.setup();
  const answerWith = (headRefOid: string) =>
    gh.answer("pr view 7", { ...PR, url: "https://github.com/o/r/pull/7", headRefOid });
  // The comment is written on “seen”, the view then loads “newer”, and “not seen” arrives without
  // being loaded. The review has to name “newer”, the last commit that the user had before them.
  answerWith("seen");
  render(<PullRequestsView root={root} onClose={() => {}} />);
  await screen.findByText("Old remark");
  await user.click(within(rowOf("zwei")).getByRole("button", { name: "Comment on this line" }));
  await user.type(screen.getByRole("textbox", { name: "Comment" }), "Why?");
  await user.click(screen.getByRole("button", { name: "Add to review" }));
  answerWith("newer");
  // Leaving #7 and coming back makes the view read it again, now with the newer commit.
  await user.click(screen.getByText("#8 Other"));
  await screen.findByPlaceholderText("Overall review comment (optional)…");
  await user.click(screen.getByText("#7 Brighter"));
  await screen.findByPlaceholderText("Submit review with 1 pending comment…");
  answerWith("not seen");
  gh.answer(COMMENTS, answer, code);
  gh.calls();
  await user.click(screen.getByRole("button", { name: "Approve" }));
  await screen.findByText("Review submitted.");
  // Without the paginated reads two calls are left, in the order of sending: the single comment,
  // then the review.
  const [comment, review] = gh.calls().filter(([kind, next]) => kind === "api" && next !== "--paginate");
  expect(comment).toEqual(expect.arrayContaining(["body=Why?", "commit_id=seen", "line=2"]));
  expect(JSON.parse(review?.at(-1) ?? "")).toMatchObject({ commit_id: "newer", comments: [], body });
  // The draft is empty in both cases, also when the comment went out as part of the body.
  await screen.findByPlaceholderText("Overall review comment (optional)…");
});

const COMMENTS = "api repos/{owner}/{repo}/pulls/7/comments";
// A new comment on a line and a reply to a thread have different fields and paths; the 1 in the
// second path is the id of “Old remark”.
it.each([
  ["zwei", "Comment on this line", "Comment", "Comment now", COMMENTS],
  ["Old remark", "Reply", "Reply", "Reply", `${COMMENTS}/1/replies`],
])(
  "keeps what GitHub didn't take beside “%s”, and closes it once it did",
  async (place, open, field, send, post) => {
    const user = userEvent.setup();
    render(<PullRequestsView root={root} onClose={() => {}} />);
    await screen.findByText("Old remark");
    const press = (name: string) => user.click(within(rowOf(place)).getByRole("button", { name }));
    await press(open);
    await user.type(screen.getByRole("textbox", { name: field }), "Why?");
    // The first attempt fails and the same button is pressed again, so the text has to survive in
    // its field.
    gh.answer(post, "HTTP 502", 1);
    await user.click(screen.getByRole("button", { name: send }));
    await screen.findByText("HTTP 502");
    expect(screen.getByDisplayValue("Why?")).toBeTruthy();
    gh.answer(post, "{}");
    await user.click(screen.getByRole("button", { name: send }));
    // Matches both “Comment posted.” and “Reply posted.”.
    await screen.findByText(/ posted\.$/);
    // The message comes before the field closes, because `run` in `useReview` reads the pull
    // request again before it resolves.
    await waitFor(() => expect(screen.queryByDisplayValue("Why?")).toBeNull());
    // Opened once more, the field must not bring back the text that was sent.
    await press(open);
    expect(screen.getByRole<HTMLInputElement>("textbox", { name: field }).value).toBe("");
  },
);

it("says why nothing is there while GitHub has trouble, and reads again", async () => {
  const user = userEvent.setup();
  gh.answer("pr list", "HTTP 502: Bad Gateway", 1);
  gh.answer("issue list", "HTTP 502: Bad Gateway", 1);
  render(<PullRequestsView root={root} onClose={() => {}} />);
  await screen.findByText("HTTP 502: Bad Gateway");
  // A failed read must not look like an empty list.
  expect(screen.queryByText("No open pull requests.")).toBeNull();
  // Only the pull requests recover. The issues still fail, so the same message can be looked for
  // in their tab.
  gh.answer("pr list", [PR]);
  await user.click(screen.getByRole("button", { name: "Try again" }));
  await screen.findByText("#7 Brighter");
  await user.click(screen.getByRole("tab", { name: "Issues" }));
  await screen.findByText("HTTP 502: Bad Gateway");
  expect(screen.queryByText("No open issues.")).toBeNull();
});

it("shows the files of a pull request that is too large for one diff", async () => {
  gh.answer("pr list", [PR]);
  // Fails for #7 alone, which makes the view read the list of files instead of the diff.
  gh.answer("pr diff 7", "HTTP 406: the diff exceeded the maximum number of files (300)", 1);
  // `a.ts` has a patch that begins at its first hunk. The other two have none, and `changes` tells
  // them apart: 90,000 means text too long to show, 0 a binary file.
  gh.answer("api --paginate repos/{owner}/{repo}/pulls/7/files", [
    { filename: "a.ts", changes: 2, patch: DIFF.slice(DIFF.indexOf("@@"), -1) },
    { filename: "large.json", changes: 90_000 },
    { filename: "logo.png", changes: 0 },
  ]);
  const user = userEvent.setup();
  render(<PullRequestsView root={root} onClose={() => {}} />);
  await screen.findByText("zwei");
  await user.click(screen.getByText("large.json"));
  await screen.findByText("GitHub shows no lines of this file.");
  await user.click(screen.getByText("logo.png"));
  await screen.findByText("Binary file — not shown.");
  // Later tests open #7 as well and need its diff.
  gh.answer("pr diff 7", DIFF);
});

// GitHub reports check runs with a status and a conclusion, but commit statuses with a `state`
// alone. Both kinds have to end in one of three marks.
it.each([
  [{ status: "COMPLETED", conclusion: "SUCCESS" }, "is-success"],
  [{ status: "COMPLETED", conclusion: "TIMED_OUT" }, "is-failure"],
  [{ state: "ERROR" }, "is-failure"],
  [{ state: "PENDING" }, "is-pending"],
])("marks the check %j", async (check, mark) => {
  gh.answer("pr view 7", { ...PR, statusCheckRollup: [{ name: "deploy", ...check }] });
  render(<PullRequestsView root={root} onClose={() => {}} />);
  expect((await screen.findByText("deploy")).className).toContain(mark);
});

it("says that a list goes on", async () => {
  const user = userEvent.setup();
  // 100 to 149. With #7 in place of the first, the list of pull requests is exactly 50 long, a
  // full page.
  const numbers = Array.from({ length: 50 }, (_, index) => index + 100);
  gh.answer("pr list", [PR, ...numbers.slice(1).map((number) => ({ ...PR, number }))]);
  gh.answer(
    "issue list",
    numbers.map((number) => ({ number, title: "Bug", state: "OPEN", url: "u" })),
  );
  // Each message has a second paragraph, and the search for “Step 249” matches only if the view
  // leaves it out.
  gh.answer(
    "api --paginate repos/{owner}/{repo}/pulls/7/commits",
    Array.from({ length: 250 }, (_, index) => ({
      sha: `c${index}`,
      commit: { message: `Step ${index}\n\nMore` },
    })),
  );
  render(<PullRequestsView root={root} onClose={() => {}} />);
  await screen.findByText("These are the newest 50. The filter finds all others.");
  await user.click(await screen.findByRole("tab", { name: "Commits (250)" }));
  await screen.findByText("Step 249");
  await screen.findByText("GitHub lists the oldest 250 only.");
  await user.click(screen.getByRole("tab", { name: "Issues" }));
  // Two notes, because the pull requests stay mounted, though hidden, behind the issues.
  await waitFor(() => expect(screen.getAllByText(/^These are the newest 50/)).toHaveLength(2));
  gh.answer("pr list", [PR]);
});

it("shows a new issue also when GitHub's answer to it got lost", async () => {
  const user = userEvent.setup();
  gh.answer("issue list", []);
  // The command fails although the issue was created, so the view has to read the list again after
  // a failure too.
  gh.answer("issue create", "HTTP 504: Gateway Timeout", 1);
  render(<PullRequestsView root={root} onClose={() => {}} />);
  await user.click(screen.getByRole("tab", { name: "Issues" }));
  await screen.findByText("No open issues.");
  await user.type(screen.getByRole("textbox", { name: "Title" }), "Crash");
  // Set before the click, since the new read follows the failure at once.
  gh.answer("issue list", [{ number: 8, title: "Crash", state: "OPEN", url: "u" }]);
  await user.click(screen.getByRole("button", { name: "Create Issue" }));
  await screen.findByText("#8 Crash");
});

it("starts work on an issue on a branch of its own, once", async () => {
  const user = userEvent.setup();
  // The colon, the spaces and the exclamation mark can't go into the branch name as they are; it
  // ends in `fix-login-fails`.
  gh.answer("issue list", [{ number: 42, title: "Fix: Login fails!", state: "OPEN", url: "u" }]);
  render(<PullRequestsView root={root} onClose={() => {}} />);
  await user.click(screen.getByRole("tab", { name: "Issues" }));
  const start = await screen.findByRole("button", { name: "Start Working" });
  await user.click(start);
  await screen.findByText("Working on #42 on branch issue/issue-42-fix-login-fails.");
  expect(git(root, "branch", "--show-current").trim()).toBe("issue/issue-42-fix-login-fails");
  expect(getActiveIssue(root)).toMatchObject({ number: 42 });
  // The branch exists by now, so creating it fails and the reason is shown as an alert.
  await user.click(start);
  await waitFor(() => expect(screen.getByRole("alert").textContent).toContain("already exists"));
});

// The position in the list serves as the time. A comment replaces no verdict, a later verdict
// replaces an earlier one, and a review still pending gives no entry at all.
it.each([
  [["APPROVED", "COMMENTED"], "APPROVED"],
  [["COMMENTED", "APPROVED"], "APPROVED"],
  [["APPROVED", "CHANGES_REQUESTED"], "CHANGES_REQUESTED"],
  [["PENDING"], undefined],
])("of the reviews %j counts %s", (states, verdict) => {
  const reviews = states.map((state, time) => ({ author: "ada", state, submittedAt: String(time) }));
  expect(latestReviewPerAuthor(reviews)[0]?.state).toBe(verdict);
});
