/** A release is made, installed without anything but the system's own programs, used, and replaced by the next one. */
import { execFile } from "node:child_process";
import { existsSync, readFileSync, readlinkSync } from "node:fs";
import { cp, mkdir, mkdtemp, open, readdir, rm, truncate, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { promisify } from "node:util";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { commandLines } from "../system/testing/commandLines.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { openProject, pressNamed, sayTo, signIn } from "./userSteps.ts";

const ROOT = path.resolve(import.meta.dirname, "..");
/**
 * A program that fails rejects the promise, and the message of the error includes what it wrote to
 * stderr. The checks for "damaged" below rely on that.
 */
const run = promisify(execFile);
/** Neither Node.js nor npm is there. */
const PATH = "/usr/bin:/bin";

let home: string;
let installed: string;
let app: Tarnwick;
beforeAll(async () => {
  home = await mkdtemp(path.join(tmpdir(), "installed-"));
  installed = path.join(home, ".local/share/tarnwick");
});
afterAll(async () => {
  // The application was replaced and restarted along the way, so its processes are found by their
  // command lines, which contain the temporary home. Each line is expected to start with the
  // process id, where parseInt stops at the first character that is no digit.
  await app?.browser.disconnect();
  const processes = () => commandLines().filter((line) => line.includes(home));
  for (const line of processes()) process.kill(Number.parseInt(line, 10), "SIGTERM");
  // The folder is removed only after the processes are gone, as they could still write into it.
  await vi.waitFor(() => expect(processes()).toEqual([]));
  await rm(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
});

async function makeRelease(version: string): Promise<string> {
  const folder = path.join(home, version);
  // Making a release does need Node.js, so it runs with the one that runs the tests. Only
  // installing and starting get the short PATH.
  await run(process.execPath, ["scripts/package.ts", version, folder], { cwd: ROOT });
  return folder;
}
const installerIn = async (folder: string) =>
  path.join(folder, (await readdir(folder)).find((name) => name.endsWith(".run")) as string);
/**
 * The env given here replaces the whole environment, so nothing of the tester's own settings
 * reaches the installer.
 */
const install = (installer: string) => run("sh", [installer], { env: { HOME: home, PATH } });
/**
 * "current" is a symbolic link, and its target is the bare name of a version folder, such as
 * "2.90.0".
 */
const present = () => readlinkSync(path.join(installed, "current"));
const launcher = () => path.join(home, ".local/bin/tarnwick");

it("is installed and does a job", async () => {
  const folder = await makeRelease("2.90.0");
  const { stdout } = await install(await installerIn(folder));
  expect(stdout).toContain("Tarnwick 2.90.0 is installed.");
  app = await startTarnwick({ home, launcher: launcher(), env: { PATH } });
  await signIn(app);
  const project = path.join(home, "shop");
  await mkdir(project);
  await openProject(app.page, project);
  await sayTo(app.page, 'create hello.txt with "hi"');
  await pressNamed(app.page, "Yes, trust folder");
  await expect.poll(() => existsSync(path.join(project, "hello.txt"))).toBe(true);
});

it("replaces itself by the next release, and keeps what was begun", async () => {
  const { page } = app;
  await page.locator(".aw-nav .aw-entry").click();
  await page.locator(".composer textarea").click();
  // The text is typed and left unsent, so that the end of this test can look for it after the
  // restart.
  await page.keyboard.type("a thought that isn't sent");
  const offered = path.join(app.userData, "cloud/downloads/desktop");
  // The check for updates below finds 2.91.0 once the release lies in this folder of the
  // application's data.
  await cp(await makeRelease("2.91.0"), offered, { recursive: true });
  const ask = (action: "check" | "install" | "getStatus") =>
    app.page.evaluate(
      (name) =>
        (globalThis as never as { tarnwick: { update: Record<string, () => unknown> } }).tarnwick.update[
          name
        ]?.(),
      action,
    );
  await ask("check");
  await expect.poll(() => ask("getStatus")).toMatchObject({ status: "downloaded", version: "2.91.0" });
  // Installing ends the application, and the call into its page may break off with it. That error
  // is dropped; the link "current" tells how it went.
  await ask("install").catch(() => {});
  await expect.poll(present).toBe("2.91.0");
  // The checks that follow use app.page and not the page taken at the top, which belonged to the
  // window before the restart.
  await app.reconnect();
  await app.page.waitForSelector(".aw");
  await app.page.waitForSelector(".sl-open ::-p-text(hello.txt)");
  await app.page.waitForFunction(
    () =>
      (document.querySelector(".composer textarea") as HTMLTextAreaElement | null)?.value ===
      "a thought that isn't sent",
  );
  expect(existsSync(path.join(installed, "2.91.0/came-up"))).toBe(true);
});

it("stays as it is when an installer is damaged, and when its version doesn't start", async () => {
  const whole = path.join(home, "whole.run");
  const installer = path.join(home, "damaged.run");
  // The good installer is kept aside, because the other copy is spoilt twice and restored from
  // this one in between.
  await cp(await installerIn(path.join(home, "2.91.0")), whole);
  await cp(whole, installer);
  // First case: the file ends too early, like a download that broke off.
  await truncate(installer, 30_000_000);
  await expect(install(installer)).rejects.toThrow(/damaged/);
  await cp(whole, installer);
  // Second case: the length is right but 1000 bytes in the middle are overwritten. "r+" opens the
  // file without emptying it.
  const file = await open(installer, "r+");
  await file.write(Buffer.alloc(1000), 0, 1000, 20_000_000);
  await file.close();
  await expect(install(installer)).rejects.toThrow(/damaged/);
  expect(present()).toBe("2.91.0");

  // Whoever pressed "Restart" gets the version before back.
  const other = path.join(home, "other");
  const before = path.join(other, ".local/share/tarnwick");
  await mkdir(before, { recursive: true });
  await writeFile(
    path.join(before, "tarnwick"),
    '#!/bin/sh\necho "$TARNWICK_UPDATE_TROUBLE" >"$HOME/started"\n',
    { mode: 0o755 },
  );
  const update = run("sh", [installer, "--silent", "--restart"], { env: { HOME: other, PATH } });
  await expect(update).rejects.toThrow(/damaged/);
  await expect.poll(() => readFileSync(path.join(other, "started"), "utf8")).toContain("damaged");

  // Its first lines name the version.
  await run("sed", ["-i", "1,20s/2\\.91\\.0/2.92.0/", whole]);
  await install(whole);
  expect(present()).toBe("2.92.0");
  await writeFile(path.join(installed, "2.92.0/desktop/main.js"), "throw new Error('broken')");
  // The window that is open is that of the version before, which hears of the start.
  const { stderr } = await run(launcher(), [], { env: { HOME: home, PATH, TARNWICK_HEADLESS: "1" } });
  // The launcher noticed that 2.92.0 fails to start and set the link back to 2.91.0.
  expect(stderr).toContain("The version before it takes over.");
  expect(present()).toBe("2.91.0");
  // The same installer worked above when it was run by hand. With --silent it leaves out a version
  // that has failed before.
  await run("sh", [whole, "--silent"], { env: { HOME: home, PATH } });
  expect(present(), "an update by itself doesn't repeat it").toBe("2.91.0");
});

it("is removed but for what belongs to the user", async () => {
  const env = { HOME: home, PATH, TARNWICK_INSTALLED_AT: path.join(installed, present()) };
  // Uninstalling names the folder of user data that it leaves in place, but the updates kept
  // inside that folder go.
  const { stdout } = await run(launcher(), ["--uninstall"], { env });
  expect(stdout).toContain(app.userData);
  expect(existsSync(path.join(app.userData, "updates"))).toBe(false);
  // With the program gone, a silent run has nothing to update and must not install anew.
  await run("sh", [path.join(home, "whole.run"), "--silent"], { env });
  expect(existsSync(installed), "an update that was under way doesn't bring it back").toBe(false);
  // What the first test made is still there, and so is the application's own data.
  expect(readFileSync(path.join(home, "shop/hello.txt"), "utf8")).toContain("hi");
  expect(existsSync(app.userData)).toBe(true);
});
