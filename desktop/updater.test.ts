/*
 * Drives the updater from check to installation against a local HTTP server and a fake host
 * platform. A test calls setUp, publishes a release for a channel, triggers a check and then reads
 * the statuses that reached the fake window. The installers are small shell scripts that the
 * updater really starts, so an installation shows itself as a marker file on disk. A check
 * resolves before its download has finished, which is why the tests wait for a status instead of
 * reading it straight after the call.
 */
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { UpdateStatus } from "../src/lib/bridgeTypes.ts";
import { tempFolder } from "../system/testing/tempFolder.ts";
import type { HostWindow } from "./platform/types.ts";
import { createFakeHost, type FakeWindow } from "./testing/fakePlatform.ts";
import { releaseFileName } from "./updateFeed.ts";
import { createUpdater } from "./updater.ts";

/** An installer that writes down how it was called. */
const installer = (label: string) =>
  `#!/bin/sh\n# ${label} ${"x".repeat(200_000)}\necho "${label} $*" > "$TARNWICK_INSTALLED_AT.done"\n`;

// The updater logs a failed installer start through console.error; muting it keeps the test output
// readable, and restoreAllMocks puts the real one back.
beforeEach(() => {
  vi.spyOn(console, "error").mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

/**
 * Gives a test its own server, user folder, host and updater. The running version is 2.69.0, so
 * publishing 2.70.0 offers an update and publishing 2.69.0 offers none.
 */
async function setUp(isPackaged = true) {
  const files = new Map<string, string | ((response: ServerResponse) => void)>();
  const server = createServer((request, response) => {
    // Files are looked up by the last path segment alone, so the folders in the requested address
    // don't matter. A name that was never published is answered with 404, and a function takes
    // over the response, which lets a test leave it unfinished.
    const file = files.get(path.basename(request.url ?? ""));
    if (typeof file === "function") file(response);
    else response.writeHead(file === undefined ? 404 : 200).end(file);
  });
  // Port 0 lets the system pick a free port. Listening must have begun before server.address() is
  // read below, or there would be no port to put in downloadsBase.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    // close() by itself waits for open connections, so a response that a test never ends would
    // keep the server alive.
    server.closeAllConnections();
    server.close();
  });
  const publish = (channel: string, version: string, changes: object = {}) => {
    const content = installer(`${channel} ${version}`);
    const file = `tarnwick-${version}.run`;
    const sha512 = createHash("sha512").update(content).digest("hex");
    files.set(file, content);
    // The changes are spread last and so override the true values: with { size: 10 } the release
    // announces ten bytes while the served script has more than 200,000.
    const release = { version, file, size: Buffer.byteLength(content), sha512, ...changes };
    // Publishing again on the same channel replaces its release description, while installers
    // served under other version numbers stay available.
    files.set(releaseFileName(channel), JSON.stringify(release));
  };

  const userData = tempFolder();
  const host = createFakeHost({ userData, isPackaged });
  const window = host.platform.createWindow({ title: "", width: 1, height: 1 }) as HostWindow & FakeWindow;
  const downloadsBase = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const updater = createUpdater(host.platform, { version: "2.69.0", downloadsBase }, () => window);
  updater.initUpdater();
  // Clears the updater's timers and aborts a running download, so neither outlives the test.
  onTestFinished(() => updater.installOnQuit());
  const statuses = () => window.sent.map(([, status]) => status as UpdateStatus);
  // Looks at the latest status and retries until it matches; fields that the caller leaves out are
  // not compared.
  const reaches = (status: Partial<UpdateStatus>) =>
    vi.waitFor(() => expect(statuses().at(-1)).toMatchObject(status));
  // The script appends .done to TARNWICK_INSTALLED_AT, which the updater sets to the host's
  // resources folder. The name therefore relies on the fake host placing that folder at resources
  // inside userData.
  const marker = path.join(userData, "resources.done");
  return { files, publish, userData, host, updater, statuses, reaches, marker };
}

test("a newer build is downloaded, and installed when the application quits", async () => {
  const { publish, host, updater, statuses, reaches, marker, userData } = await setUp();
  publish("latest", "2.70.0");
  await updater.checkForUpdates(false);
  await reaches({ status: "downloaded", version: "2.70.0" });
  // How many percentages are reported depends on how the data arrives, so the test pins the first
  // two statuses and the last two and leaves the middle open.
  expect(statuses().slice(0, 2)).toEqual([
    { status: "checking" },
    { status: "available", version: "2.70.0" },
  ]);
  expect(statuses().at(-2)).toEqual({ status: "downloading", percent: 100 });
  expect(await host.invoke(null, "update:getStatus")).toEqual(statuses().at(-1));
  // One entry means that the download left no partial file beside the finished installer.
  expect(readdirSync(path.join(userData, "updates"))).toHaveLength(1);

  // This handler asks the application to quit and notes that a restart is wanted; the installer
  // itself is started by installOnQuit, which the test calls as a quitting application would.
  await host.invoke(null, "update:install");
  expect(host.hasQuit).toBe(true);
  await updater.installOnQuit();
  // --restart appears because the quit came from update:install. The script runs detached, so its
  // marker can appear after installOnQuit has resolved.
  await vi.waitFor(() => expect(readFileSync(marker, "utf8")).toBe("latest 2.70.0 --silent --restart\n"));
});

test("an installer changed after its download is not run", async () => {
  const { publish, updater, reaches, marker, userData } = await setUp();
  publish("latest", "2.70.0");
  await updater.checkForUpdates(false);
  await reaches({ status: "downloaded" });
  const folder = path.join(userData, "updates");
  const file = path.join(folder, readdirSync(folder)[0] as string);
  // Four characters replace four, so the size stays the same and the hash alone can tell. They sit
  // in a shell comment, so the script would still run and write its marker if it were started.
  writeFileSync(file, readFileSync(file, "utf8").replace("xxxx", "evil"));
  await updater.installOnQuit();
  // That something does not happen can't be polled for, so a started script gets 200 ms to leave
  // its marker.
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(existsSync(marker)).toBe(false);
});

// Each row spoils one field of an otherwise valid release. The wrong hash has 128 hex digits, the
// length of a real SHA-512, so it is well formed and just doesn't match.
test.each([
  ["another hash", { sha512: "0".repeat(128) }, "The downloaded update is damaged."],
  ["more bytes than announced", { size: 10 }, "The update is larger than announced."],
  ["a file elsewhere", { file: "../../evil.run" }, "The update server's answer can't be read."],
  ["a missing installer", { file: "none.run" }, "The update server answered 404."],
])("a release with %s is refused", async (_name, changes, message) => {
  const { publish, updater, reaches, userData } = await setUp();
  publish("latest", "2.70.0", changes);
  await updater.checkForUpdates(false);
  await reaches({ status: "error", message });
  const folder = path.join(userData, "updates");
  // The folder may not exist if the release was refused before any download. If it does, it must
  // end up empty, and that may happen a little after the error was reported.
  await vi.waitFor(() => expect(existsSync(folder) ? readdirSync(folder) : []).toEqual([]));
});

test("changing the track gives up a download of the other one", async () => {
  const { files, publish, updater, reaches } = await setUp();
  publish("early", "2.71.0-early.2");
  // Must come after publish, which stores a complete installer under this name. The response sends
  // four bytes and never ends, so the download is still running when the track changes.
  files.set("tarnwick-2.71.0-early.2.run", (response) => response.writeHead(200).write("slow"));
  publish("latest", "2.69.0");
  expect(updater.setChannel("early")).toBe("early");
  await updater.checkForUpdates(false);
  await reaches({ status: "downloading" });
  // The match is exact, so EARLY falls back to stable. That differs from the current track while a
  // download runs, so the updater aborts it and checks again by itself, finding 2.69.0, the
  // running version.
  expect(updater.setChannel("EARLY")).toBe("stable");
  await reaches({ status: "up-to-date" });
});

test("a check that the user asked for is answered in words", async () => {
  const { publish, host, updater } = await setUp();
  // Nothing is published yet, so this silent check fails with 404 and must not open a dialog. The
  // same failure in the manual check below is the first expected message.
  await updater.checkForUpdates(false);
  expect(host.messages).toEqual([]);
  await updater.checkForUpdates(true);
  publish("latest", "2.69.0");
  await updater.checkForUpdates(true);
  expect(host.messages).toMatchObject([
    { message: "Couldn't check for updates.", detail: "The update server answered 404." },
    { message: "You're up to date.", detail: "Tarnwick 2.69.0 is the latest stable build." },
  ]);
});

test("a download that the user asked for doesn't fail in silence", async () => {
  const { publish, host, updater, reaches } = await setUp();
  publish("latest", "2.70.0", { sha512: "0".repeat(128) });
  await updater.checkForUpdates(false);
  await reaches({ status: "error" });
  expect(host.messages).toEqual([]);
  // The failed download has been forgotten by now, so this check starts a new one, this time
  // marked as asked for. It fails after the check has resolved, hence the wait for the message.
  await updater.checkForUpdates(true);
  await vi.waitFor(() =>
    expect(host.messages).toMatchObject([
      { message: "Couldn't download the update.", detail: "The downloaded update is damaged." },
    ]),
  );
});

test("a version that didn't start here isn't offered again", async () => {
  const { publish, host, updater, reaches, userData } = await setUp();
  publish("latest", "2.70.0");
  // An empty file named after the version, next to the resources folder, is what marks 2.70.0 as
  // unable to start. It names one version, so 2.71.0 is still downloaded below.
  writeFileSync(path.join(userData, "2.70.0.failed"), "");
  await updater.checkForUpdates(true);
  await reaches({ status: "up-to-date" });
  expect(host.messages).toMatchObject([{ message: "Tarnwick 2.70.0 doesn't start on this computer." }]);
  publish("latest", "2.71.0");
  await updater.checkForUpdates(false);
  await reaches({ status: "downloaded", version: "2.71.0" });
});

test("why the last update couldn't be installed is told once", async () => {
  // The fake timer and the environment variable must both be in place before setUp, because
  // initUpdater reads the variable and schedules the first check at once. Faking setTimeout alone
  // leaves the server's network traffic running normally.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  vi.stubEnv("TARNWICK_UPDATE_TROUBLE", "There isn't enough room.");
  onTestFinished(() => void vi.unstubAllEnvs());
  const { host } = await setUp();
  // 5000 ms goes past the 4000 ms delay after which the trouble is told.
  vi.advanceTimersByTime(5000);
  expect(host.messages).toMatchObject([{ detail: "There isn't enough room." }]);
  expect(process.env.TARNWICK_UPDATE_TROUBLE).toBeUndefined();
});

test("focus changes check at most every five minutes", async () => {
  // Only the clock is faked, since the throttle compares Date.now() values and uses no timer.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const { host, statuses } = await setUp();
  const checks = () => statuses().filter(({ status }) => status === "checking").length;
  await host.fire("window-focus");
  vi.advanceTimersByTime(120_000);
  await host.fire("window-focus");
  expect(checks()).toBe(1);
  // 120,000 and 180,000 ms add up to exactly 300,000 since the first check. The throttle skips
  // while less than that has passed, so the check at the limit runs.
  vi.advanceTimersByTime(180_000);
  await host.fire("window-focus");
  expect(checks()).toBe(2);
});

// Without packaging no check is made, so no status is ever reported and getStatus still answers
// null.
test("a source checkout only explains itself", async () => {
  const { host, statuses } = await setUp(false);
  await host.invoke(null, "update:check");
  expect(host.messages).toMatchObject([{ message: "Updates are only available in the installed app." }]);
  expect(await host.invoke(null, "update:getStatus")).toBeNull();
  expect(statuses()).toEqual([]);
});
