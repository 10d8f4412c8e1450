/** A day on another computer: its folder, an agent there, a connection that breaks and comes back. */
import { existsSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import http from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { type SshHost, startSshHost } from "./sshHost.ts";
import { runCommand, signIn } from "./userSteps.ts";

let app: Tarnwick;
let host: SshHost;
let project: string;
/** Packing the service and bringing it to the host. */
const INSTALL_MS = 90_000;

beforeAll(async () => {
  host = await startSshHost();
  project = path.join(host.home, "code", "shop");
  await mkdir(path.join(project, ".git"), { recursive: true });
  await writeFile(path.join(project, "prices.txt"), "apples 2\n");
  app = await startTarnwick({ env: { PATH: host.path, TARNWICK_MODELS_URL: "practice" } });
  await signIn(app);
});
afterAll(async () => {
  await app?.stop();
  const record = path.join(host.home, ".tarnwick-server/server.json");
  if (existsSync(record)) process.kill((JSON.parse(await readFile(record, "utf8")) as { pid: number }).pid);
  host.remove();
});

const press = (name: string) => app.page.locator(`aria/${name}[role="button"]`).click();
const shows = (text: string | RegExp, timeout = 30_000) =>
  expect.poll(() => app.page.$eval("body", (body) => body.textContent), { timeout }).toMatch(text);
const read = (name: string) => readFile(path.join(project, name), "utf8").catch(() => null);

async function say(text: string): Promise<void> {
  await app.page.locator(".composer textarea").click();
  await app.page.keyboard.sendCharacter(text);
  await app.page.keyboard.press("Enter");
}

it("opens a folder of the host, where an agent goes on while the connection is lost", async () => {
  const { page } = app;
  await runCommand(page, "connect via ssh");
  await page.locator('aria/Host[role="textbox"]').fill(host.address);
  await press("Open Remote Workspace…");
  await page.locator(".ssh-places ::-p-text(code/shop)").setTimeout(30_000).click();
  await press("Open Remote Workspace");
  await page.waitForSelector(".ssh", { hidden: true, timeout: INSTALL_MS });
  await page.waitForSelector(".aw-folder");

  await say('append "pears 3" to prices.txt then run `touch begun; sleep 6; echo $HOME > ended.txt`');
  await press("Yes, trust folder");
  await page.locator("aria/Allow").setTimeout(30_000).click();
  await expect.poll(() => read("begun"), { timeout: 30_000 }).toBe("");
  expect(await read("prices.txt")).toBe("apples 2\npears 3\n");
  host.disappear();
  await expect.poll(() => read("ended.txt"), { timeout: 30_000 }).toBe(`${host.home}\n`);
  await host.comeBack();
  await shows(/exit 0|ran without an error/, 60_000);
  await page.waitForFunction(() => !document.querySelector('[aria-label="Stop the agent"]'), {
    timeout: 60_000,
  });
}, 240_000);

it("shows the host's web pages, files and a shell in its folder, also after a reload", async () => {
  const { page } = app;
  const site = http.createServer((_request, reply) => {
    reply.setHeader("content-type", "text/html").end("<h1>Fruit shop</h1>");
  });
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  try {
    await runCommand(page, "open browser tab");
    const address = await page.waitForSelector(".browser-address input, input.browser-address");
    await address?.click({ count: 3 });
    await page.keyboard.type(`http://localhost:${(site.address() as AddressInfo).port}/`);
    await page.keyboard.press("Enter");
    const frame = await (await page.waitForSelector(".browser-frame"))?.contentFrame();
    await frame?.waitForSelector("text/Fruit shop");
  } finally {
    site.close();
    site.closeAllConnections();
  }

  await press("Editor View");
  await page.locator(".fx-tree ::-p-text(prices.txt)").click();
  const chip = `.estatus-item ::-p-text(${host.address})`;
  await page.waitForSelector(chip);
  await page.reload();
  await page.waitForSelector(chip);
  await shows("pears 3");
  const shell = () => page.$eval(".eterms-view .xterm-rows", (rows) => rows.textContent?.trim());
  await expect.poll(shell, { timeout: 30_000 }).toBeTruthy();
  await page.locator(".eterms-view .xterm").click();
  await page.keyboard.type("pwd > where.txt\r");
  await expect.poll(() => read("where.txt"), { timeout: 30_000 }).toBe(`${project}\n`);

  await page.locator(chip).click();
  await page.locator("aria/Close Remote Connection").click();
  await page.waitForFunction(() => !document.querySelector(".fx-tree")?.textContent.includes("prices.txt"));
}, 120_000);
