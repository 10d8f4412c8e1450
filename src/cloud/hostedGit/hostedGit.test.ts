/*
 * Checks relative times, clone addresses, refusal messages and the grouping of search hits. The
 * address and refusal tests share the mutable buildSettings, so each sets the control plane base
 * it needs before calling the client. Refusals go through the real client to a local HTTP server.
 */
import { expect, test } from "vitest";
import { buildSettings } from "../../lib/buildSettings.ts";
import { formatDate } from "../../lib/format/time.ts";
import { coreHttpsCloneUrl, coreSshCloneUrl, listCoreRepos } from "../../services/hostedGit/client.ts";
import { startTestServer } from "../../services/testing/httpServer.ts";
import { groupHits } from "./CoreCodeSearch.tsx";
import { coreTimeAgo } from "./coreTimeAgo.ts";

const NOW = Date.parse("2026-03-31T12:00:00Z");
const HOUR = 3600;

test.each([
  [59, "just now"],
  [-30, "just now"],
  [90, "2m ago"],
  [3570, "1h ago"],
  [23.5 * HOUR, "1d ago"],
  [30 * 24 * HOUR, "30d ago"],
  [31 * 24 * HOUR, formatDate("2026-02-28T12:00:00Z")],
])("%s seconds: %s", (age, text) =>
  expect(coreTimeAgo(new Date(NOW - age * 1000).toISOString(), NOW)).toBe(text),
);

test("times that aren't known", () => {
  expect([coreTimeAgo(null), coreTimeAgo("soon")]).toEqual(["never", "unknown"]);
});

test("addresses are whole for git, with any port", () => {
  buildSettings.controlPlaneBase = "https://git.example.com/";
  expect(coreHttpsCloneUrl("ws", "app")).toBe("https://git.example.com/v1/core/git/ws/app.git");
  expect(coreSshCloneUrl("ws", "app", 22)).toBe("git@git.example.com:ws/app.git");
  expect(coreSshCloneUrl("ws", "app", 8202)).toBe("ssh://git@git.example.com:8202/ws/app.git");
  expect(coreSshCloneUrl("ws", "app", null)).toBe("");
});

// An entry without a msg drops out of the joined text. With no detail at all, the message falls
// back to the action and the HTTP status.
test.each([
  [{ detail: "The name is taken." }, "The name is taken."],
  [{ detail: [{ msg: "too long" }, {}, { msg: "no name" }] }, "too long, no name"],
  [{}, "list repositories failed: 418"],
])("a refusal with %j", async (body, text) => {
  const cloud = await startTestServer((_request, reply) => {
    reply.writeHead(418, { "content-type": "application/json" }).end(JSON.stringify(body));
  });
  buildSettings.controlPlaneBase = cloud.url;
  await expect(listCoreRepos()).rejects.toThrow(text);
  await cloud.close();
});

// Only neighbours are joined: the third hit of "a" comes after "b" and so starts a new group.
test("hits of one repository stand together while they follow one another", () => {
  const hit = (repo_id: string, line: number) => ({ repo_id, repo_name: repo_id, path: "a", line, text: "" });
  const groups = groupHits([hit("a", 1), hit("a", 2), hit("b", 1), hit("a", 3)]);
  expect(groups.map((hits) => hits.map(({ repo_id, line }) => repo_id + line))).toEqual([
    ["a1", "a2"],
    ["b1"],
    ["a3"],
  ]);
});
