/*
 * Feeds failureNote with output as git and gh print it, and checks the two halves of the note
 * apart. The first table looks at the advice, and so at the order of the rows in ADVICE and at the
 * way on to GitHub's refusals when no row fits. The second looks at the text that is left once
 * gh's wrapping is gone.
 */
import { expect, it } from "vitest";
import { failureNote } from "./failureNote.ts";

/**
 * Holds “unable to access” whatever the status is, which the row about the connection matches too.
 * Cases built with it therefore also check that the narrower rows come first.
 */
const refused = (status: number) =>
  `fatal: unable to access 'https://github.com/acme/app.git/': The requested URL returned error: ${status}`;

/**
 * The doubled backslash leaves a backslash and an n in the string, not a line break. QUOTED_PAGE
 * cuts this only after a space, so the cases put one before it.
 */
const PAGE = 'body: "<!DOCTYPE html>\\n<title>Unicorn!</title>"';

// Some outputs fit several rows: the one about secrets also holds GH013, and the one about the
// merge commit also says “merge conflicts”. They fail when a wider row moves up.
it.each([
  [`remote: The 'acme' organization has enabled or enforced SAML SSO.\n${refused(403)}`, "sign in with SSO"],
  [`remote: This repository was archived so it is read-only.\n${refused(403)}`, "archived repository"],
  [`remote: Permission to acme/app.git denied to ada.\n${refused(403)}`, "a fork of your own"],
  [
    "remote: error: GH006: Protected branch update failed for refs/heads/main.\n ! [remote rejected] main -> main (protected branch hook declined)",
    "open one",
  ],
  [" ! [rejected]        v1.0 -> v1.0 (already exists)", "has a tag of this name"],
  [refused(503), "has trouble at the moment"],
  [
    "fatal: unable to access 'https://github.com/acme/app.git/': Could not resolve host: github.com",
    "connection",
  ],
  ["HTTP 502: 502 Bad Gateway (https://api.github.com/graphql)", "has trouble at the moment"],
  ['Post "https://api.github.com/graphql": EOF', "has trouble at the moment"],
  // A proxy in between has said it.
  ['Post "https://api.github.com/graphql": Bad Gateway', "has trouble at the moment"],
  ['Get "https://api.github.com/user": Gateway Timeout', "has trouble at the moment"],
  [`non-200 OK status code: 502 Bad Gateway ${PAGE}`, "has trouble at the moment"],
  [
    'API call failed: non-200 OK status code: 403 Forbidden body: "{\\"message\\":\\"You have exceeded a secondary rate limit.\\"}"',
    "limit is used up",
  ],
  [
    "Message: Resource protected by organization SAML enforcement., Locations: []\nAuthorize in your web browser:  https://github.com/orgs/acme/sso",
    "sign in with SSO first: https://github.com/orgs/acme/sso",
  ],
  ["gh: API rate limit exceeded for user ID 1. (HTTP 403)", "limit is used up"],
  ["HTTP 401: Bad credentials (https://api.github.com/graphql)", "gh auth login"],
  ["To get started with GitHub CLI, please run:  gh auth login", "run “gh auth login” in a terminal"],
  [
    "X Pull request #4 is not mergeable: the base branch policy prohibits the merge.\nadd the `--auto` flag.",
    "“Auto-merge”",
  ],
  [
    "remote: error: GH013: Repository rule violations found for refs/heads/topic.\nremote:     - Push cannot contain secrets",
    "key or password",
  ],
  [
    "X Pull request #4 is not mergeable: the merge commit cannot be cleanly created.\nRun the following to resolve the merge conflicts locally:",
    "Press “Checkout”",
  ],
  ["gh: Resource protected by organization SAML enforcement. (HTTP 403)", "sign in with SSO"],
  [
    "error: The following untracked working tree files would be overwritten by reset:\n\ta.txt\nPlease move or remove them before you reset.",
    "Rename or delete them",
  ],
  ["error: gpg failed to sign the data\nfatal: failed to write commit object", "commit in a terminal"],
  [
    'error: ssh_askpass: exec(/usr/bin/ssh-askpass): No such file or directory\nLoad key "/home/ada/.ssh/id": incorrect passphrase supplied to decrypt private key',
    "commit in a terminal",
  ],
  ["Nothing was done: git waits until you trust this folder.", "try again and say yes"],
  ["CONFLICT (content)\nApplying autostash resulted in conflicts.", "kept under Stashes"],
])("tells what helps: %s", (output, advice) => {
  // A part of the advice is enough, so its wording may change around that part. Output without any
  // advice fails here.
  expect(failureNote(output).advice).toContain(advice);
});

it.each([
  [`non-200 OK status code: 502 Bad Gateway ${PAGE}`, "non-200 OK status code: 502 Bad Gateway"],
  [
    "Message: Repository rule violations found\n\nA review is missing.\n\n, Locations: []",
    "Repository rule violations found\n\nA review is missing.",
  ],
])("shows what GitHub says without what gh puts around it: %s", (output, text) => {
  // The whole text has to be equal: the blank lines that stood before “, Locations” must be gone,
  // those inside the message must stay.
  expect(failureNote(output).text).toBe(text);
});
