import { expect, it } from "vitest";
import { failureNote } from "./failureNote.ts";

const refused = (status: number) =>
  `fatal: unable to access 'https://github.com/acme/app.git/': The requested URL returned error: ${status}`;

it.each([
  [`remote: The 'acme' organization has enabled or enforced SAML SSO.\n${refused(403)}`, "sign in with SSO"],
  [`remote: This repository was archived so it is read-only.\n${refused(403)}`, "archived repository"],
  [`remote: Permission to acme/app.git denied to ada.\n${refused(403)}`, "a fork of your own"],
  [
    "remote: error: GH006: Protected branch update failed for refs/heads/main.\n ! [remote rejected] main -> main (protected branch hook declined)",
    "open one",
  ],
  [refused(503), "has trouble at the moment"],
  [
    "fatal: unable to access 'https://github.com/acme/app.git/': Could not resolve host: github.com",
    "connection",
  ],
])("tells what helps where GitHub refuses: %s", (output, advice) => {
  expect(failureNote(output).advice).toContain(advice);
});
