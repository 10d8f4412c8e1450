import { expect, it } from "vitest";
import { type GithubRefusal, githubReason, readGithubRefusal } from "./githubRefusal.ts";

const MESSAGE = (message: string) =>
  JSON.stringify({ message, documentation_url: "https://docs.github.com/rest" });
const SSO = "https://github.com/orgs/acme/sso?authorization_request=A1";

const CASES: [what: string, status: number, headers: Record<string, string>, text: string, GithubRefusal][] =
  [
    ["an outage", 503, {}, "<html>Unicorn!</html>", { kind: "busy" }],
    [
      "a query that took too long, told with 200",
      200,
      {},
      "Something went wrong while executing your query. This may be the result of a timeout, or it could be a GitHub bug.",
      { kind: "busy" },
    ],
    ["no way there, from gh", 0, {}, "error connecting to api.github.com", { kind: "busy" }],
    [
      "an outage's page, from gh",
      0,
      {},
      "invalid character '<' looking for beginning of value",
      { kind: "busy" },
    ],
    [
      "a server's trouble, from gh",
      0,
      {},
      "HTTP 502: 502 Bad Gateway (https://api.github.com/)",
      { kind: "busy" },
    ],
    [
      "the same at a change, from gh",
      0,
      {},
      'non-200 OK status code: 502 Bad Gateway body: "<!DOCTYPE html>\\n<title>Unicorn!</title>"',
      { kind: "busy" },
    ],
    [
      "the limit of an hour",
      403,
      { "x-ratelimit-remaining": "0", "x-ratelimit-reset": "1800000000" },
      MESSAGE("API rate limit exceeded for user ID 1."),
      { kind: "limited", until: 1_800_000_000_000 },
    ],
    [
      "a limit for requests in quick succession, told in the text alone",
      403,
      { "x-ratelimit-remaining": "4999", "x-ratelimit-reset": "1800000000" },
      MESSAGE("You have exceeded a secondary rate limit."),
      { kind: "limited", until: null },
    ],
    ["a limit in GraphQL", 200, {}, "RATE_LIMITED API rate limit exceeded", { kind: "limited", until: null }],
    ["a token that has ended", 401, {}, MESSAGE("Bad credentials"), { kind: "signedOut" }],
    ["the same from gh", 0, {}, "HTTP 401: Bad credentials (https://api.github.com/)", { kind: "signedOut" }],
    [
      "an organization's sign-in",
      403,
      { "x-github-sso": `required; url=${SSO}` },
      MESSAGE("Resource protected by organization SAML enforcement."),
      { kind: "sso", address: SSO },
    ],
    [
      "the same from gh",
      0,
      {},
      `HTTP 403: Resource protected by organization SAML enforcement.\nAuthorize in your web browser:  ${SSO}\n`,
      { kind: "sso", address: SSO },
    ],
    ["a ruleset", 409, {}, MESSAGE("Repository rule violations found"), { kind: "protected" }],
    [
      "a branch to which only some may push",
      403,
      {},
      MESSAGE(
        "You're not authorized to push to this branch. Visit https://docs.github.com/articles/about-protected-branches/ for more information.",
      ),
      { kind: "protected" },
    ],
    ["a missing right", 403, {}, MESSAGE("Resource not accessible by integration"), { kind: "noRight" }],
    ["nothing there", 404, {}, MESSAGE("Not Found"), { kind: "notThere" }],
    [
      "nothing there, from gh",
      0,
      {},
      "GraphQL: Could not resolve to a Repository with the name 'ada/x'. (repository)",
      { kind: "notThere" },
    ],
    ["no such branch", 422, {}, MESSAGE("No commit found for SHA: gone"), { kind: "notThere" }],
    ["a wrong field", 422, {}, MESSAGE("Validation Failed"), { kind: "other" }],
    [
      "a title that gh quotes",
      0,
      {},
      "X Pull request #12 (Fix HTTP 502 on upload) can't be closed because it was already merged",
      { kind: "other" },
    ],
  ];

it.each([
  [
    { message: "Validation Failed", errors: [{ message: "No commits between main and x" }] },
    "No commits between main and x",
  ],
  [{ message: "Unprocessable Entity", errors: ["Review Can not approve"] }, "Review Can not approve"],
  [{ message: "Validation Failed", errors: "It is locked" }, "It is locked"],
  [{ message: "Validation Failed", errors: [{}] }, "Validation Failed"],
  [{}, undefined],
])("finds the reason in %j", (body, reason) => {
  expect(githubReason(body)).toBe(reason);
});

it.each(CASES)("reads %s", (_, status, headers, text, expected) => {
  expect(readGithubRefusal({ status, header: (name) => headers[name], text })).toEqual(expected);
});
