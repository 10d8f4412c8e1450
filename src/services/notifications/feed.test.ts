import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { buildSettings } from "../../lib/buildSettings.ts";
import { accountFromLogin } from "../account.ts";
import { sendJson, startTestServer, type TestServer } from "../testing/httpServer.ts";
import {
  fetchNotifications,
  getNotificationsState,
  markNotificationsRead,
  type NotificationItem,
} from "./feed.ts";

let cloud: TestServer;
let items: NotificationItem[] = [];
let refuse = false;
beforeAll(async () => {
  cloud = await startTestServer((request, response) => {
    if (refuse) return sendJson(response, 500, {});
    return request.method === "POST" ? {} : { items, unread: items.length };
  });
  buildSettings.controlPlaneBase = cloud.url;
  accountFromLogin({ access_token: "t" }, { email: "a@b.c" });
});
afterAll(() => cloud.close());

const shown: string[] = [];
vi.stubGlobal(
  "Notification",
  class {
    constructor(title: string) {
      shown.push(title);
    }
  },
);
/**
 * Minutes count from now; positive ones lie in the future and so come after the mark that the
 * first fetch sets.
 */
const item = (id: string, minutes: number, read = false): NotificationItem => ({
  id,
  title: id,
  body: "",
  created_at: new Date(Date.now() + minutes * 60_000).toISOString(),
  read_at: read ? new Date().toISOString() : null,
});

test("announces only what arrives later, the newest three, once", async () => {
  // With no mark yet, the first fetch sets it to the present and announces nothing, though both
  // are unread.
  items = [item("old", -5), item("older", -9)];
  await fetchNotifications();
  expect(shown).toEqual([]);
  // Four unread ones are new, and the limit of three drops "b", the oldest. "read" isn't announced
  // but moves the mark to its own time, so the third fetch stays silent.
  items = [item("e", 5), item("d", 4), item("c", 3), item("b", 2), item("read", 6, true), ...items];
  await fetchNotifications();
  await fetchNotifications();
  expect(shown).toEqual(["c", "d", "e"]);
});

test("marks as read here once the cloud has", async () => {
  refuse = true;
  await expect(markNotificationsRead("all")).rejects.toThrow("could not mark read (500)");
  refuse = false;
  await markNotificationsRead(["e", "d"]);
  // Of the six unread, "c", "b", "old" and "older" are left.
  expect(getNotificationsState().unread).toBe(4);
  expect(cloud.requests.at(-1)?.body).toEqual({ ids: ["e", "d"] });
  await markNotificationsRead("all");
  expect(getNotificationsState().unread).toBe(0);
});
