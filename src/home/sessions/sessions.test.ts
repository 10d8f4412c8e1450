/*
 * Checks the functions behind the session list: the bucket a session falls into, the groups and
 * their order, unread marks, counted diff lines, the common folder of changes, git badges, remote
 * names and ages. The cases are mostly tables whose rows set only the fields that matter, while
 * the `session` and `event` helpers or a base object supply the rest. Expected values are often
 * plain strings, so one comparison covers order, wording and choice at once. Storage is emptied
 * before each test, so no stored state carries over to the next.
 */
import { beforeEach, describe, expect, test } from "vitest";
import type { AgentSession } from "../../agents/types.ts";
import type { RepoStatus } from "../../services/repos/index.ts";
import { DEFAULT_SESSION_VIEW_PREFS, markAllSessionsRead } from "../../services/sessionView.ts";
import { event, session } from "../testing/sessions.ts";
import { isSessionUnread, markSessionRead, relativeAge, sessionBucket } from "./activity.ts";
import { commonChangedDir, countSessionDiff, hasChangesAmong } from "./changes.ts";
import { gitBadgeFor, gitBadgeTooltip, type PullRequestStatus } from "./checkout.ts";
import { repoSlugFromRemote, shownGroups } from "./grouping.ts";

const HOUR = 3_600_000;
const prefs = DEFAULT_SESSION_VIEW_PREFS;
/**
 * The default patch takes one line away and adds two, so each such event counts as 2 added and 1
 * deleted.
 */
const diff = (path: string, unified = "@@ -1 +1,2 @@\n-a\n+b\n+c") => event("diff", { path, unified });

beforeEach(() => localStorage.clear());

// Several rows set two states at once to fix which one wins: archived beats done, and done beats a
// failed status. A confirm request counts as waiting only until a resolved event with the same id
// follows it.
test.each<[expected: string, fields: Partial<AgentSession>]>([
  ["archived", { archived: true, done: true }],
  ["done", { done: true, status: "failed" }],
  ["needs-attention", { status: "failed" }],
  ["needs-attention", { status: "running", events: [event("confirm_request", { id: "q" })] }],
  [
    "working",
    {
      status: "running",
      events: [event("confirm_request", { id: "r" }), event("confirm_resolved", { id: "r" })],
    },
  ],
  // Nobody can answer a session that has ended.
  ["done", { events: [event("question", { id: "p" })] }],
])("a session is %s", (expected, fields) => {
  expect(sessionBucket(session(fields))).toBe(expected);
});

describe("groups", () => {
  // Flattens each group to its label and titles, so one comparison checks labels, group order and
  // row order. A group without sessions ends in a colon and a space.
  const shown = (sessions: AgentSession[], changes = {}, folders: { root: string; name: string }[] = []) =>
    shownGroups(sessions, { ...prefs, ...changes }, folders).map(
      ({ label, agents }) => `${label}: ${agents.map(({ title }) => title).join(" ")}`,
    );

  test("pinned first, archived last, those at work before the latest", () => {
    // One root ends in a slash and must still join the others under "app". "gone" is pinned as
    // well as archived and may appear only in the last group.
    const sessions = [
      session({ title: "old", workspaceRoot: "/w/app", finishedAt: 5 }),
      session({ title: "new", workspaceRoot: "/w/app/", finishedAt: 9 }),
      session({ title: "busy", workspaceRoot: "/w/app", status: "running" }),
      session({ title: "pin", workspaceRoot: "/w/app", pinned: true }),
      session({ title: "gone", workspaceRoot: "/w/app", pinned: true, archived: true }),
      session({ title: "homeless" }),
      session({ title: "cloud", worktree: "cloud:1", workspaceRoot: "cloud://acme/site" }),
    ];
    // Within "app" the running session leads, then the finish times decide, 9 before 5.
    expect(shown(sessions)).toEqual([
      "Pinned: pin",
      "Primary workspace: homeless",
      "acme/site: cloud",
      "app: busy new old",
      "Archived: gone",
    ]);
    // A filter drops whole groups: only the session with the cloud worktree is left, and no
    // heading stays behind for the others.
    expect(shown(sessions, { env: ["cloud"] })).toEqual(["acme/site: cloud"]);
    expect(shown(sessions, { source: ["web"] })).toEqual([]);
  });

  test("an open folder without sessions has an empty one", () => {
    // The second folder's name differs from the last part of its path, which shows that the
    // heading is taken from the open folder.
    const folders = [
      { root: "/w/app", name: "app" },
      { root: "/w/docs", name: "Handbook" },
    ];
    const sessions = [session({ title: "a", workspaceRoot: "/w/app" })];
    expect(shown(sessions, { groupBy: "workspace" }, folders)).toEqual(["app: a", "Handbook: "]);
    // Open folders add empty groups only when grouping by workspace; by status they leave no
    // trace.
    expect(shown(sessions, { groupBy: "status" }, folders)).toEqual(["Done: a"]);
  });

  test("the open folder first, then those in which somebody waits", () => {
    // By name the order would be alpha, beta, zulu. The open folder lifts zulu to the top, and the
    // unanswered confirm request lifts beta over alpha and "asks" over "later".
    const sessions = [
      session({ title: "a", workspaceRoot: "/w/alpha" }),
      session({ title: "later", workspaceRoot: "/w/beta", status: "running" }),
      session({
        title: "asks",
        workspaceRoot: "/w/beta",
        status: "running",
        createdAt: 1,
        events: [event("confirm_request", { id: "q" })],
      }),
      session({ title: "z", workspaceRoot: "/w/zulu" }),
    ];
    expect(shown(sessions, { groupBy: "workspace" }, [{ root: "/w/zulu", name: "zulu" }])).toEqual([
      "zulu: z",
      "beta: asks later",
      "alpha: a",
    ]);
  });

  test("only unread ones, when nothing else is chosen", () => {
    const read = session({ title: "read", finishedAt: 5 });
    markSessionRead(read.id);
    const sessions = [read, session({ title: "news", finishedAt: 5 })];
    // The read session stays out even though a second status is chosen next to "unread".
    expect(shown(sessions, { status: ["unread", "no-pr"] })).toEqual(["Primary workspace: news"]);
  });
});

test("a session is read once it was opened, until it does something again", () => {
  const one = session({ finishedAt: 1000 });
  expect(isSessionUnread(one)).toBe(true);
  // Read at 2000 covers the finish at 1000, but not one at 3000, which makes the session unread
  // again.
  markSessionRead(one.id, 2000);
  expect(isSessionUnread(one)).toBe(false);
  expect(isSessionUnread({ ...one, finishedAt: 3000 })).toBe(true);
  // The explicit flag wins over the time of reading, which alone would call this session read.
  expect(isSessionUnread({ ...one, unread: true })).toBe(true);
  // The mark can't simply copy the finish time 1000, as the next line expects a finish at 3000 to
  // be covered too.
  markAllSessionsRead([one]);
  expect(isSessionUnread({ ...one, finishedAt: 3000 })).toBe(false);
});

test("changed lines leave out what was undone or reviewed", () => {
  // "b" is reverted and drops out; "a" occurs twice and both count, giving 2 + 2 added and 1 + 1
  // deleted. With "b" it would be 6 and 3.
  const events = [diff("a"), diff("b"), diff("a")];
  const one = session({ events, reverted: { b: true } });
  expect(countSessionDiff(one, "total")).toEqual({ add: 4, del: 2 });
  expect(countSessionDiff({ ...one, reviewed: { a: "1/1" } }, "unreviewed")).toEqual({ add: 0, del: 0 });
});

// When the only common folder is the root itself, the result is undefined, as in the second row.
// Without a root, a relative path can't be placed, so the absolute one alone decides the last row.
test.each([
  ["/w/app/", ["src/a.ts", "src/b/c.ts"], "/w/app/src"],
  ["/w/app", ["a.ts", "b.ts"], undefined],
  ["/w/app", ["src/a.ts", "/elsewhere/x.ts", "test/b.ts"], undefined],
  ["", ["/w/app/src/a.ts", "relative.ts"], "/w/app/src"],
])("changes in %s to %j lie in %s", (workspaceRoot, paths, expected) => {
  expect(commonChangedDir({ workspaceRoot, events: paths.map((path) => diff(path)) })).toBe(expected);
});

/**
 * A clean branch level with its upstream; each row below changes only what it is about.
 */
const pushed: RepoStatus = {
  isRepo: true,
  branch: "main",
  upstream: "origin/main",
  remoteUrl: "git@host:acme/app.git",
  ahead: 0,
  behind: 0,
  dirty: false,
  changed: [],
  loading: false,
};
const pullRequest: PullRequestStatus = { exists: true, number: 7, state: "OPEN", loading: false };

// The rows also fix which state wins: uncommitted changes come before the pull request, and a
// merged request before both a deleted upstream branch and the draft flag. The state is matched in
// upper and lower case alike.
test.each<[string, Partial<RepoStatus>, PullRequestStatus?]>([
  ["Uncommitted changes in this checkout — PR #7", { dirty: true }, pullRequest],
  ["Branch main has never been pushed", { upstream: "" }],
  ["Branch main was deleted on the remote", { upstream: "", isGone: true }],
  ["Pull request — PR #7 merged", { upstream: "", isGone: true }, { ...pullRequest, state: "MERGED" }],
  ["2 commits not pushed to origin/main", { ahead: 2 }],
  ["1 commit not pushed to origin/main", { ahead: 1 }],
  ["Pushed to origin/main — no pull request", {}],
  ["Draft pull request — PR #7 — not ready for review", {}, { ...pullRequest, isDraft: true }],
  ["Pull request — PR #7 merged", {}, { ...pullRequest, state: "merged", isDraft: true }],
])("%s", (tooltip, status, pr) => {
  const repo = { ...pushed, ...status };
  const badge = gitBadgeFor(repo, pr);
  // Without a badge the undefined itself is compared, so the row fails on the missing badge and
  // not inside the tooltip function.
  expect(badge && gitBadgeTooltip(badge, repo, pr)).toBe(tooltip);
});

test("only a session whose own files aren't committed is marked so", () => {
  // Hides the imported helper of the same name: a bare object with a root, one diff and the given
  // extras is enough here.
  const session = (path: string, more: Partial<AgentSession> = {}) =>
    ({ workspaceRoot: "/p", events: [{ type: "diff", path, unified: "+a" }], ...more }) as AgentSession;
  // The changed paths are relative to the folder, not to the session's root. An entry that ends in
  // a slash stands for everything below it, and "../b.ts" seen from "/p" is "/b.ts", so it doesn't
  // match the session's "/p/b.ts".
  const isMarked = (other: AgentSession, folder = "/p") =>
    hasChangesAmong(other, folder, ["a.ts", "new/", "../b.ts"]);
  // In the third case "src/a.ts" under "/p" and "a.ts" under "/p/src" are the same file. The last
  // one touches a changed file, but the session's own edit was reverted.
  expect([
    isMarked(session("a.ts")),
    isMarked(session("new/deep/c.ts")),
    isMarked(session("src/a.ts"), "/p/src"),
    hasChangesAmong(session("src/a.ts"), "/p/src", ["./"]),
    isMarked(session("b.ts")),
    isMarked(session("a.ts", { reverted: { "a.ts": "1/0" } })),
  ]).toEqual([true, true, true, true, false, false]);
});

test("a folder without a repository or remote has no badge", () => {
  expect([
    gitBadgeFor({ ...pushed, isRepo: false }, undefined),
    gitBadgeFor({ ...pushed, remoteUrl: "" }, undefined),
  ]).toEqual([undefined, undefined]);
});

// The last two parts of the path remain, without ".git", whatever form the remote has. The row
// with "ws_1" is the exception and keeps the repository's name alone.
test.each([
  ["git@github.com:acme/app.git", "acme/app"],
  ["https://host/group/sub/app.git", "sub/app"],
  ["ssh://me@host:22/acme/app", "acme/app"],
  ["/srv/git/app.git", "git/app"],
  ["https://host/v1/core/git/ws_1/app.git", "app"],
  ["", ""],
])("the remote %s is %s", (url, slug) => expect(repoSlugFromRemote(url)).toBe(slug));

// Ages are rounded down: an hour and a half is "1h", and 13 days are still "1w".
test.each([
  [59_000, "now"],
  [1.5 * HOUR, "1h"],
  [13 * 24 * HOUR, "1w"],
])("%i ms ago is %s", (ago, age) => expect(relativeAge(1e12 - ago, 1e12)).toBe(age));
