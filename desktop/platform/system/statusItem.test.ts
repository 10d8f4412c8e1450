/*
 * Plays the desktop's panel against the real tray item, over a private dbus-daemon. startBus has
 * to run before createStatusItem, because the tray finds the bus through the environment while the
 * panel gets the address directly. The panel then owns the watcher name, receives the registration
 * and calls back into the item and its menu. Tests that need the daemon are skipped where it isn't
 * installed.
 */
import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import dbus, { type MessageBus } from "dbus-native";
import { afterEach, expect, test, vi } from "vitest";
import type { Tray } from "../types.ts";
import { createStatusItem } from "./statusItem.ts";

/**
 * Worked out while the file loads, since test.runIf needs the answer when the tests are defined.
 */
const hasDaemon = (() => {
  try {
    execFileSync("dbus-daemon", ["--version"]);
    return true;
  } catch {
    return false;
  }
})();

let daemon: ChildProcess | undefined;
let panel: MessageBus;
let tray: Tray | null = null;

async function startBus(): Promise<void> {
  daemon = spawn("dbus-daemon", ["--session", "--nofork", "--print-address"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  // The daemon prints its address with a line break, which must not end up in the variable.
  const [line] = await once(daemon?.stdout as NodeJS.ReadableStream, "data");
  const address = String(line).trim();
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", address);
  panel = dbus.sessionBus({ busAddress: address });
}
afterEach(() => {
  tray?.destroy();
  panel?.connection.end();
  daemon?.kill();
  vi.unstubAllEnvs();
});

test.runIf(hasDaemon)("a panel shows the icon and its menu, and clicks arrive", async () => {
  await startBus();
  // createStatusItem returns before it has registered, so the test waits for this promise.
  const registered = Promise.withResolvers<string>();
  const watcher = dbus.defineInterface({
    name: "org.kde.StatusNotifierWatcher",
    methods: {
      RegisterStatusNotifierItem: {
        in: { service: "s" },
        handler: ({ service }) => registered.resolve(service),
      },
    },
  });
  // Exported before the name is requested: the tray may call as soon as the name has an owner.
  panel.exportInterface(watcher.impl, "/StatusNotifierWatcher", watcher.descriptor);
  await panel.requestName("org.kde.StatusNotifierWatcher", 0);

  const happened: string[] = [];
  tray = createStatusItem({
    icon: "/icons/tray.png",
    tooltip: "Tarnwick",
    run: (action) => happened.push(action),
  });
  tray?.onClick(() => happened.push("icon"));
  tray?.setMenu([
    { label: "Recent Agents", enabled: false },
    { label: "fix_the_bug", click: () => happened.push("agent") },
    { type: "separator" },
    { role: "quit", label: "Quit Tarnwick" },
  ]);
  const destination = await registered.promise;
  const call = (path: string, name: string, member: string, signature = "", body: unknown[] = []) =>
    panel.invoke({ destination, path, interface: name, member, signature, body });

  const item = await call("/StatusNotifierItem", "org.freedesktop.DBus.Properties", "GetAll", "s", [
    "org.kde.StatusNotifierItem",
  ]);
  expect(dbus.toPlain(item)).toMatchObject({ IconName: "tray", IconThemePath: "/icons", Menu: "/MenuBar" });

  const menu = "com.canonical.dbusmenu";
  // Parent 0 is the root. The handler reads only the parent, so the whole tree comes back.
  const answer = await call("/MenuBar", menu, "GetLayout", "iias", [0, -1, []]);
  // The answer is [revision, [id, properties, children]]; only the children matter here.
  const [, [, , children]] = dbus.toPlain<[number, [number, object, [number, object][]]]>(answer);
  expect(children.map(([, properties]) => properties)).toEqual([
    { label: "Recent Agents", enabled: false },
    { label: "fix__the__bug", enabled: true },
    { type: "separator" },
    { label: "Quit Tarnwick", enabled: true },
  ]);
  // Index 2 is the separator. Index 0 is disabled, so its click must leave no trace in happened.
  for (const index of [0, 1, 3]) {
    await call("/MenuBar", menu, "Event", "isvu", [children[index]?.[0], "clicked", ["s", ""], 0]);
  }
  await call("/StatusNotifierItem", "org.kde.StatusNotifierItem", "Activate", "ii", [0, 0]);
  expect(happened).toEqual(["agent", "quit", "icon"]);
});

test.runIf(hasDaemon)("a panel that starts later, or again, gets the icon too", async () => {
  await startBus();
  tray = createStatusItem({ icon: "/icons/tray.png", tooltip: "Tarnwick", run: () => {} });
  // Releasing the name at the end of the first round makes the second request a change of owner
  // again, as when a panel restarts.
  for (let start = 0; start < 2; start++) {
    const registered = vi.fn();
    const watcher = dbus.defineInterface({
      name: "org.kde.StatusNotifierWatcher",
      methods: { RegisterStatusNotifierItem: { in: { service: "s" }, handler: registered } },
    });
    panel.exportInterface(watcher.impl, "/StatusNotifierWatcher", watcher.descriptor);
    await panel.requestName("org.kde.StatusNotifierWatcher", 0);
    await vi.waitFor(() => expect(registered).toHaveBeenCalledOnce());
    await panel.releaseName("org.kde.StatusNotifierWatcher");
  }
});

// Needs no daemon: null comes back before any menu or interface is built.
test("without a session bus there is no tray", () => {
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", "");
  vi.spyOn(process, "getuid").mockReturnValue(4_000_000);
  expect(createStatusItem({ icon: "", tooltip: "", run() {} })).toBeNull();
});
