// @vitest-environment jsdom
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { buildSettings } from "../../lib/buildSettings.ts";
import { accountFromLogin } from "../account.ts";
import { startTestServer, type TestServer } from "../testing/httpServer.ts";
import {
  getModuleStates,
  getShownTools,
  isModuleVisible,
  MODULE_IDS,
  moduleForShortcut,
  onModulesChange,
  saveModuleAccess,
  setModuleHidden,
  setToolShown,
  syncModuleAccess,
} from "./index.ts";

let cloud: TestServer;
/**
 * What the cloud answers next; while it is undefined, the server replies with 503.
 */
let reply: unknown;
beforeAll(async () => {
  cloud = await startTestServer((_request, response) => reply ?? void response.writeHead(503).end());
  buildSettings.controlPlaneBase = cloud.url;
});
afterAll(() => cloud.close());
// The stores live as long as the imported modules, so hidden modules and the cloud's answer are
// reset before each test. Shown tools are not.
beforeEach(() => {
  for (const id of MODULE_IDS) setModuleHidden(id, false);
  saveModuleAccess({ staff: false, orgDisabled: [] });
});
const hidden = () => MODULE_IDS.filter((id) => !isModuleVisible(id));

test("the user hides modules and shows tools; Build always stays", () => {
  const changed = vi.fn();
  const stop = onModulesChange(changed);
  // Given out of order on purpose: the stored text below follows the catalog, with "run" before
  // "core".
  for (const id of ["core", "run", "build"] as const) setModuleHidden(id, true);
  setToolShown("chat", true);
  setToolShown("mail", true);
  expect(hidden()).toEqual(["run", "core"]);
  expect(localStorage.getItem("tarnwick.modules.hidden")).toBe('["run","core"]');
  expect([...getShownTools()]).toEqual(["chat", "mail"]);
  // Two hidden modules and two shown tools. The attempt to hide "build" changes nothing and isn't
  // counted.
  expect(changed).toHaveBeenCalledTimes(4);
  stop();
});

test("the organisation's switches hold until the cloud says otherwise", async () => {
  // Nobody is signed in yet, so no request may go out.
  await syncModuleAccess();
  expect(cloud.requests).toEqual([]);
  accountFromLogin({ access_token: "t" }, { email: "a@b.c" });
  // One case each: "build" is refused but locked, "design" lacks `org_enabled` and counts as off,
  // "varo" is denied by the role, "run" is allowed, and the unknown id is ignored.
  const modules = [
    { id: "build", org_enabled: false },
    { id: "design" },
    { id: "varo", org_enabled: true, role_allowed: false },
    { id: "run", org_enabled: true },
    { id: "unknown" },
  ];
  reply = { staff: true, modules };
  await syncModuleAccess();
  expect(hidden()).toEqual(["design", "varo"]);
  // The 503 must leave the last answer in force.
  reply = undefined;
  await syncModuleAccess();
  expect(hidden()).toEqual(["design", "varo"]);
  // An empty list is a valid answer, unlike a failure: it lifts the earlier restrictions.
  reply = { staff: false, modules: [] };
  await syncModuleAccess();
  expect(getModuleStates().every(({ visible }) => visible)).toBe(true);
});

// Covers both modifier keys, then what must open nothing: Shift held, a digit past the last
// module, and Alt alone.
test.each([
  [{ code: "Digit8", metaKey: true, altKey: true }, "core"],
  [{ code: "Digit3", ctrlKey: true, altKey: true }, "design"],
  [{ code: "Digit3", ctrlKey: true, altKey: true, shiftKey: true }, null],
  [{ code: "Digit9", ctrlKey: true, altKey: true }, null],
  [{ code: "Digit1", altKey: true }, null],
])("the key %o opens %s", (key, id) => {
  expect(moduleForShortcut(new KeyboardEvent("keydown", key))).toBe(id);
});
