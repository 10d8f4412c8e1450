/*
 * Checks the catalog against a local HTTP server that answers in place of the control plane with
 * whatever `plugins` holds at that moment. Module state carries over between tests: once the last
 * one has replaced the catalog, the built-in items are no longer listed, so tests that need them
 * there belong before it.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { buildSettings } from "../../lib/buildSettings.ts";
import { validateMcpServerDef } from "../../services/mcp/index.ts";
import { startTestServer, type TestServer } from "../../services/testing/httpServer.ts";
import { BUILTIN_CATALOG_ITEMS, listMarketplaceItems, refreshMarketplaceCatalog } from "./marketplace.ts";

let plane: TestServer;
let plugins: unknown;
beforeAll(async () => {
  plane = await startTestServer(() => ({ plugins }));
  buildSettings.controlPlaneBase = plane.url;
});
afterAll(() => plane.close());

test("every built-in item can be installed", () => {
  // A truthy result of `validateMcpServerDef` counts as a fault, so the filter keeps the bad
  // items.
  const faults = BUILTIN_CATALOG_ITEMS.filter(({ mcp, kind, body, bundle }) =>
    mcp ? validateMcpServerDef(mcp.def) : kind === "mcp" || !(body || bundle),
  );
  expect(faults).toEqual([]);
  const ids = BUILTIN_CATALOG_ITEMS.map(({ id }) => id);
  expect(ids).toHaveLength(new Set(ids).size);
});

test("an organisation's own catalog takes over, without what could not be installed safely", async () => {
  const count = listMarketplaceItems().length;
  // With no usable item the refresh returns early and the catalog stays.
  plugins = [];
  await refreshMarketplaceCatalog();
  expect(listMarketplaceItems()).toHaveLength(count);
  const rule = { id: "ours", name: "Ours", kind: "rule", category: "Team", body: "Be kind." };
  plugins = [
    rule,
    { ...rule, id: "../../up" },
    { ...rule, id: "odd", kind: "program" },
    { ...rule, id: "server", kind: "mcp", mcp: { name: "server", def: { type: "http", command: "run" } } },
    null,
  ];
  await refreshMarketplaceCatalog();
  // The others fail on id pattern, kind, definition and null; the missing description becomes "".
  expect(listMarketplaceItems()).toEqual([{ ...rule, description: "" }]);
});
