import { expect, it } from "vitest";
import { remoteRepoPath, remoteWebUrl } from "./remoteUrls.ts";

it.each([
  ["git@git.example:o/r.git", "https://git.example/o/r", "o/r"],
  ["ssh://git@git.example/o/r", "https://git.example/o/r", "o/r"],
  ["https://git.example/o/r.GIT", "https://git.example/o/r", "o/r"],
  ["/srv/git/r.git", "/srv/git/r", null],
])("reads the remote address %s", (url, web, repo) => {
  expect([remoteWebUrl(url), remoteRepoPath(url)]).toEqual([web, repo]);
});
