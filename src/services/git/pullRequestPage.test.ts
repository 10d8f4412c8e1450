import { expect, it } from "vitest";
import { newPullRequestPage, type PullRequestHost, pullRequestsPage } from "./pullRequestPage.ts";

const TEXT = { title: "Fix & go", body: "Why", base: "main", draft: true };
const GITLAB_QUERY =
  "merge_request%5Bsource_branch%5D=fix%2Fa&merge_request%5Btarget_branch%5D=main&merge_request%5Btitle%5D=Draft%3A+Fix+%26+go&merge_request%5Bdescription%5D=Why";

it.each<[origin: string, preferred: PullRequestHost, page: string | null]>([
  ["https://github.com/o/r.git", "gitlab", null],
  ["git@github.com:o/r.git", "bitbucket", null],
  ["https://git.acme.example/o/r", "github", null],
  ["/srv/git/r.git", "gitlab", null],
  ["", "gitlab", null],
  ["https://ada:secret@code.example/ws_12/r", "gitlab", null],
  ["git@gitlab.com:g/sub/r.git", "github", `https://gitlab.com/g/sub/r/-/merge_requests/new?${GITLAB_QUERY}`],
  [
    "https://ada:secret@git.acme.example/o/r.git",
    "gitlab",
    `https://git.acme.example/o/r/-/merge_requests/new?${GITLAB_QUERY}`,
  ],
  [
    "git@bitbucket.org:o/r.git",
    "github",
    "https://bitbucket.org/o/r/pull-requests/new?source=fix%2Fa&dest=o%2Fr%3A%3Amain",
  ],
])("%s, %s preferred", (origin, preferred, page) => {
  expect(newPullRequestPage(origin, preferred, "fix/a", TEXT)).toBe(page);
  expect(pullRequestsPage(origin, preferred)).toBe(page?.replace(/\/new\?.*/, "") ?? null);
});
