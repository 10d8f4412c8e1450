import { expect, it } from "vitest";
import { isOnGitHub, remoteRepoPath, remoteWebUrl } from "./remoteUrls.ts";

it.each([
  ["git@git.example:o/r.git", "https://git.example/o/r", "o/r"],
  ["ssh://git@git.example/o/r", "https://git.example/o/r", "o/r"],
  ["https://git.example/o/r.GIT", "https://git.example/o/r", "o/r"],
  ["https://ada:p@ss@git.example/o/r.git", "https://git.example/o/r", "o/r"],
  ["/srv/git/r.git", "/srv/git/r", null],
])("reads the remote address %s", (url, web, repo) => {
  expect([remoteWebUrl(url), remoteRepoPath(url)]).toEqual([web, repo]);
});

it.each([
  ["git@github.com:o/r.git", true],
  ["https://ada:secret@github.com/o/r", true],
  ["ssh://git@ssh.github.com:443/o/r.git", true],
  ["git@gitlab:o/r.git", false],
  ["https://gitlab.com/github.com/r", false],
  ["https://notgithub.com/o/r", false],
  ["git@git.acme.example:o/r.git", false],
  ["/srv/github.com/r", false],
  ["", false],
])("%s is on GitHub: %s", (url, expected) => {
  expect(isOnGitHub(url)).toBe(expected);
});
