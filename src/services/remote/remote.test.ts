/*
 * Checks the steps towards a host that work on text alone: reading what the user typed, ssh's
 * settings and the answer of uname, and deriving ports from a label. No connection is made.
 */
import { expect, it, test } from "vitest";
import { parseSshTarget } from "../ssh.ts";
import { parseSshConfig } from "./hosts.ts";
import { remotePlatformTag, tunnelPortsFor } from "./provision.ts";

test.each([
  ["SSH://alice@devbox:2222", { user: "alice", host: "devbox", port: 2222, label: "alice@devbox:2222" }],
  [" bob@devbox:22 ", { user: "bob", host: "devbox", port: 22, label: "bob@devbox" }],
  ["devbox:abc", { host: "devbox:abc", label: "devbox:abc" }],
  ["x@y@devbox", { user: "x@y", host: "devbox", label: "x@y@devbox" }],
  ["a b", null],
  ["", null],
  ["-oProxyCommand=x", null],
  ["ada@-oProxyCommand=x", null],
  ["-l@devbox", null],
])("the host %j", (text, target) => {
  expect(parseSshTarget(text)).toEqual(target && { ...target, raw: text.trim() });
});

it("reads hosts, and no patterns, from ssh's settings", () => {
  // The settings under "Host *" belong to nobody, "*.lan db" yields db alone, and the second block
  // for web changes nothing.
  const text = `# mine
Host *
  HostName nowhere
Host web web-alias
  hostname web.example.org
  User ada
  Port 2200
host *.lan db
HOST web
  HostName late.example.org`;
  expect(parseSshConfig(text)).toEqual([
    { alias: "web", hostName: "web.example.org", user: "ada", port: 2200 },
    { alias: "db" },
  ]);
});

test.each([
  ["Linux x86_64\n", "linux-x64"],
  ["Darwin arm64", "darwin-arm64"],
  ["Linux aarch64", "linux-arm64"],
  ["FreeBSD amd64", null],
  ["", null],
])("the platform of %j", (system, tag) => {
  expect(remotePlatformTag(system)).toBe(tag);
});

it("keeps a host's ports", () => {
  // With "a" as 97 and "b" as 98 the hash is 97 * 31 + 98 = 3105; its remainder by 1000 is 105,
  // added to 48000.
  expect(tunnelPortsFor({ label: "ab" })).toEqual({ local: 48_105, remote: 48_106 });
});
