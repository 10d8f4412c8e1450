/*
 * Passes whole links to `parseDeepLink` and compares the commands that come out, first for links
 * that must work, then for those that must give null.
 */
import { expect, test } from "vitest";
import { parseDeepLink } from "./deepLink.ts";

const config = (value: unknown) => Buffer.from(JSON.stringify(value)).toString("base64url");
/**
 * These characters put a `-` into the encoded text where ordinary Base64 has `+`, and the `ü`
 * shows that the bytes are read as UTF-8.
 */
const def = { command: "npx", args: ["ü?>~"] };

// A missing `ref` is expected as empty text, not left out. `OPEN/` shows that case and a final
// slash in the action don't matter, and the `+` in `%2Fsrv+a` arrives as a space.
test.each([
  [
    "tarnwick://clone?url=https%3A%2F%2Fx.test%2Fa.git",
    { command: "clone-url", arg: { url: "https://x.test/a.git", ref: "" } },
  ],
  ["tarnwick://vscode.git/clone?url=u&ref=main", { command: "clone-url", arg: { url: "u", ref: "main" } }],
  [
    "tarnwick://OPEN/?owner=o&repo=r",
    { command: "open-remote-repo", arg: { owner: "o", repo: "r", ref: "" } },
  ],
  [
    "tarnwick://ssh?host=me%40box&folder=%2Fsrv+a",
    { command: "open-ssh", arg: { host: "me@box", folder: "/srv a" } },
  ],
  [
    `tarnwick://install-mcp?name=n&config=${config(def)}`,
    { command: "install-mcp", arg: { name: "n", def } },
  ],
  [
    "tarnwick://team?server=https%3A%2F%2Fteam.example%2Fauth",
    { command: "use-team-server", arg: "https://team.example" },
  ],
  ["tarnwick://module?id=varo", { command: "open-module", arg: "varo" }],
])("%s", (link, command) => {
  expect(parseDeepLink(link)).toEqual(command);
});

// The scheme, unlike the action, must be in lower case. The module ids test the edges of the rule
// of 2 to 16 lowercase letters: one letter, a digit, and 17 letters.
test.each([
  "TARNWICK://module?id=varo",
  "tarnwick://",
  "tarnwick://unknown?x=1",
  "tarnwick://open?owner=o",
  "tarnwick://module?id=v",
  // The user's token would cross the network for everybody to read.
  "tarnwick://team?server=http://team.example",
  "tarnwick://team?server=https://good.example@evil.example",
  "tarnwick://team?server=javascript:alert(1)",
  "tarnwick://module?id=varo2",
  "tarnwick://module?id=abcdefghijklmnopq",
  `tarnwick://install-mcp?name=n&config=${config([1])}`,
  `tarnwick://install-mcp?name=n&config=${config(null)}`,
  "tarnwick://install-mcp?name=n&config=e3s",
  // Would reach ssh and git as an option.
  "tarnwick://ssh?host=-oProxyCommand%3Dtouch%20x",
  "tarnwick://clone?url=--upload-pack%3Dtouch%20x",
])("ignores %s", (link) => {
  expect(parseDeepLink(link)).toBeNull();
});
