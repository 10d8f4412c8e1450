/*
 * Checks the notification handlers against a fake host. openHost replaces the notification service
 * with one that records what it is given, and the tests then call the recorded onClick themselves,
 * as a click would. What reaches the page is read from the fake window.
 */
import { describe, expect, it } from "vitest";
import { tempFolder } from "../../system/testing/tempFolder.ts";
import type { Notifications } from "../platform/types.ts";
import { createFakeHost, type FakeWindow } from "../testing/fakePlatform.ts";
import { registerNotifyIpc } from "./notify.ts";

function openHost(isSupported = true) {
  const host = createFakeHost({ userData: tempFolder() });
  const shown: Parameters<Notifications["show"]>[0][] = [];
  // Has to be replaced before registerNotifyIpc runs, which takes the service from the platform
  // once.
  host.platform.notifications = {
    isSupported: () => isSupported,
    show(notification) {
      // Plays a system whose service fails, which must come back to the UI as false.
      if (notification.title === "broken") throw new Error("no notification service");
      shown.push(notification);
    },
  };
  const window = host.platform.createWindow({ title: "", width: 1, height: 1 }) as FakeWindow;
  registerNotifyIpc(host.platform, () => window, window.focus);
  return { shown, window, show: (request: unknown) => host.invoke(null, "notify:show", request) };
}

describe("notifications", () => {
  it("are cut to size, silent unless asked, and refused when empty", async () => {
    const { shown, show } = openHost();
    expect(await show({ title: "t".repeat(300), body: "b".repeat(300), sound: true })).toBe(true);
    // A sound of "yes" is not true, so this one stays silent, and the empty title is replaced by
    // the application's name.
    expect(await show({ title: "", body: "only a body", sound: "yes" })).toBe(true);
    // A body that isn't text counts as empty, which leaves nothing to show.
    expect(await show({ title: "", body: 5 })).toBe(false);
    expect(await show(undefined)).toBe(false);
    expect(await show({ title: "broken" })).toBe(false);
    expect(shown).toMatchObject([
      { title: "t".repeat(120), body: "b".repeat(240), silent: false },
      { title: "Tarnwick", body: "only a body", silent: true },
    ]);
    expect(await openHost(false).show({ title: "x" })).toBe(false);
  });

  it("bring the window forward when clicked, with their command if they carry one", async () => {
    const { shown, show, window } = openHost();
    await show({ title: "plain" });
    await show({ title: "done", command: "open-agent", arg: "agent-1" });
    shown[0]?.onClick();
    expect(window.isFocused()).toBe(true);
    // Without a command a click brings the window forward and sends nothing to the page.
    expect(window.sent).toEqual([]);
    shown[1]?.onClick();
    expect(window.sent).toEqual([["menu:command", { command: "open-agent", arg: "agent-1" }]]);
  });
});
