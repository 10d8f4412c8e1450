import { expect, test } from "vitest";
import { githubApi, githubAppPage, githubGraphql } from "./githubAddresses.ts";

test.each([
  ["github.com", "https://api.github.com", "https://api.github.com/graphql", "https://github.com/apps"],
  [
    "acme.ghe.com",
    "https://api.acme.ghe.com",
    "https://api.acme.ghe.com/graphql",
    "https://acme.ghe.com/apps",
  ],
  [
    "git.acme.example",
    "https://git.acme.example/api/v3",
    "https://git.acme.example/api/graphql",
    "https://git.acme.example/github-apps",
  ],
])("where %s answers", (host, api, graphql, apps) => {
  expect([githubApi(host), githubGraphql(host)]).toEqual([api, graphql]);
  expect(githubAppPage(host, "runs")).toBe(`${apps}/runs/installations/new`);
});
