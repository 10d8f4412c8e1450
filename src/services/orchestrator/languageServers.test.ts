/*
 * Checks against a small HTTP server how trust in a folder decides which language servers are
 * asked and whether the project's own compiler may run. The tests share that server, its list of
 * requests and the trusted folders, so their order matters.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { startTestServer, type TestServer } from "../testing/httpServer.ts";
import { trustRoot } from "../workspace/folderTrust.ts";
import { setOrchestratorOverride } from "./baseUrl.ts";
import { findLanguageGap, lspHover } from "./languageServers.ts";

let service: TestServer;
beforeAll(async () => {
  service = await startTestServer(({ url = "" }) => {
    // Counts a folder as part of the project only when the address contains "packages", which
    // "unpacked" doesn't.
    if (url.includes("is-part")) return url.includes("packages");
    return url.includes("health") ? { available: true, project_version: "5.9.2" } : { contents: "the price" };
  });
  setOrchestratorOverride(service.url);
});
afterAll(() => service.close());

test("a server that builds the project starts only in folders that the user trusts", async () => {
  const place = { path: "a", root: "/work/shop", text: "", line: 0, character: 0 };
  expect(await lspHover({ ...place, language: "rust" })).toBeNull();
  // The refusal comes before any request, even the one about health. This holds only while no
  // earlier test has used the server.
  expect(service.requests).toEqual([]);
  // JavaScript is served by the TypeScript server, which needs no trust to answer.
  expect(await lspHover({ ...place, language: "javascript" })).toBe("the price");
  trustRoot("/work/shop");
  expect(await lspHover({ ...place, language: "rust" })).toBe("the price");
});

test.each([
  ["/work/museum", true],
  ["/work/museum/.tarnwick/worktrees/one", true],
  ["/work/museum/packages/hall", true],
  ["/work/museum/unpacked", false],
])("the compiler that lies in %s may run where /work/museum is trusted: %s", async (root, mayRun) => {
  trustRoot("/work/museum");
  await lspHover({ path: "a", root, text: "", line: 0, character: 0, language: "typescript" });
  // The hover request is the last one sent, after the question about health. It goes out for the
  // untrusted folder too, with trusted set to false.
  expect(service.requests.at(-1)?.body).toMatchObject({ root, trusted: mayRun });
  expect(await findLanguageGap("typescript", { path: "a", root })).toEqual(
    mayRun ? null : { isUntrusted: true, version: "5.9.2" },
  );
});
