/** The privileged process as a whole: start, second launches, crashes, isolation, end. */
import { once } from "node:events";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import http from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { artifactUrl } from "../src/lib/artifactUrl.ts";
import type { TarnwickBridge } from "../src/lib/bridge.ts";
import { UI_ORIGIN } from "../src/lib/uiOrigins.ts";
import { commandLines } from "../system/testing/commandLines.ts";
import { startTestControlPlane } from "../tarnwick-control-plane/testing/testControlPlane.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { pressElement, signIn } from "./userSteps.ts";

/**
 * Exists only in the page. Use it inside callbacks given to evaluate, which run there; in this
 * process the name has no value.
 */
declare const tarnwick: TarnwickBridge;

/** One for all tests but the last. */
let app: Tarnwick;
beforeAll(async () => {
  app = await startTarnwick({
    prepare: (home) => writeFile(path.join(home, "two.code-workspace"), '{"folders": [{"path": "."}]}'),
  });
});
afterAll(() => app?.stop());

/**
 * Puts the list on window so that it outlives this call; later calls read it by the name commands.
 * It has to run before the launch whose commands are wanted, and a reload drops it.
 */
const listen = (page: Page) =>
  page.evaluate(() => {
    const commands: unknown[] = [];
    Object.assign(window, { commands });
    tarnwick.menu.onCommand((command) => commands.push(command));
  });

test("a second launch hands its file and its link to the open window", async () => {
  const { page } = app;
  expect(await page.title()).toBe("Tarnwick");
  expect(await page.evaluate(() => tarnwick.about())).toMatchObject({ name: "Tarnwick", channel: "stable" });
  expect(await page.evaluate(() => tarnwick.orchestratorUrl())).toBe(app.orchestratorUrl);

  await listen(page);
  expect(await app.launchAgain("two.code-workspace", "tarnwick://module?id=varo")).toBe(0);
  await vi.waitFor(async () =>
    expect(await page.evaluate("commands")).toEqual([
      { command: "open-workspace-file", arg: path.join(app.home, "two.code-workspace") },
      { command: "open-module", arg: "varo" },
    ]),
  );
  // data is a folder and no workspace file, so it arrives as a plain path. It joins the same list,
  // hence the look at the last entry.
  expect(await app.launchAgain("data")).toBe(0);
  await vi.waitFor(async () =>
    expect(await page.evaluate("commands.at(-1)")).toEqual({ command: "open-path", arg: app.userData }),
  );
});

test("canvases and foreign sites reach no bridge", async () => {
  const { page } = app;
  // id is declared further down, but the handler reads it only when a request comes, and the first
  // one comes from a frame made after that.
  const site = http.createServer((_request, response) => {
    const framed = [`${UI_ORIGIN}/index.html`, artifactUrl(id)].map(
      (src) => `<iframe src="${src}"></iframe>`,
    );
    response.setHeader("content-type", "text/html").end(`<title>Foreign</title>${framed.join("")}`);
  });
  await once(site.listen(0, "127.0.0.1"), "listening");
  const { port } = site.address() as AddressInfo;
  const id = await page.evaluate(() => tarnwick.registerArtifact("<title>Canvas</title><p>drawn</p>"));
  // Each key is also the title the frame must show, which proves that the page itself was loaded
  // and not an error page.
  const frames = { Canvas: artifactUrl(id), Foreign: `http://127.0.0.1:${port}/` };
  for (const [title, url] of Object.entries(frames)) {
    const element = await page.evaluateHandle((src) => {
      const frame = Object.assign(document.createElement("iframe"), { src });
      document.body.append(frame);
      return new Promise<HTMLIFrameElement>((resolve) => {
        frame.onload = () => resolve(frame);
      });
    }, url);
    const frame = await element.asElement()?.contentFrame();
    expect(await frame?.title()).toBe(title);
    expect(await frame?.evaluate(() => "tarnwick" in window)).toBe(false);
    // Reading such a property of a top window from another origin throws SecurityError. Had the
    // frame the origin of the window, typeof would give a type name instead.
    expect(
      await frame?.evaluate(() => {
        try {
          return typeof (top as unknown as { tarnwick: unknown }).tarnwick;
        } catch (error) {
          return (error as Error).name;
        }
      }),
    ).toBe("SecurityError");
  }
  // Frames whose parent is the foreign site: its attempts to embed the interface and the canvas.
  // Both must end on the browser's error page.
  const inner = () => page.frames().filter((frame) => frame.parentFrame()?.url().includes(`:${port}`));
  await vi.waitFor(() =>
    expect(inner().map((frame) => frame.url())).toEqual(Array(2).fill("chrome-error://chromewebdata/")),
  );
  site.close();
  site.closeAllConnections();
});

test("a page that keeps dying comes back three times", async () => {
  const { page } = app;
  for (let crash = 1; crash <= 4; crash++) {
    const session = await page.createCDPSession();
    // Not awaited, since a page that dies may not answer; the empty catch keeps its failure from
    // counting as an unhandled rejection.
    session.send("Page.crash").catch(() => {});
    // The output grows over the rounds, so the number is part of the text. The fourth crash is
    // logged as "recovery 4/3", and no page is expected back after it.
    await vi.waitFor(() => expect(app.output()).toContain(`recovery ${crash}/3`));
    if (crash === 4) break;
    await vi.waitFor(
      async () => expect(await page.evaluate(() => tarnwick.appVersion())).toMatch(/^\d/),
      20_000,
    );
  }
  await vi.waitFor(() => expect(app.output()).toContain("renderer crashed repeatedly; not reloading again"));
});

test("a killed shell leaves no process behind", async () => {
  const { home, page, shell } = app;
  const left = () => commandLines().filter((line) => line.includes(home));
  // The test before has left it dead.
  await page.reload();
  // Shows that the filter does find child processes; without this an empty list at the end would
  // prove nothing.
  expect(left().join("\n")).toContain("--type=renderer");
  // SIGKILL can't be caught, so the shell has no chance to end its children itself.
  shell.kill("SIGKILL");
  await once(shell, "exit");
  await vi.waitFor(() => expect(left()).toEqual([]));
});

test("a link moves the account to a team's server once the user has agreed, and there it stays", async () => {
  const team = await startTestControlPlane();
  const home = await mkdtemp(path.join(tmpdir(), "tarnwick-e2e-"));
  let app = await startTarnwick({ home });
  const press = (label: string) => pressElement(app.page, `::-p-xpath(//button[.="${label}"])`);
  try {
    const own = app.controlPlaneUrl;
    await signIn(app);
    await app.launchAgain(`tarnwick://team?server=${encodeURIComponent(team.url)}`);
    await press("Use This Server");
    await app.page.waitForSelector(`::-p-text(${new URL(team.url).host})`);
    await press("Continue with GitHub");
    await app.page.waitForSelector(`::-p-text(${team.url}/auth/device)`);
    await expect(fetch(own), "no empty one stands in for the team's").rejects.toThrow();
    await app.stop();

    // The environment names the own server, yet the page must still show the team's, as the choice
    // is kept in home.
    app = await startTarnwick({
      home,
      controlPlaneUrl: team.url,
      env: { TARNWICK_CONTROL_PLANE_URL: own, TARNWICK_NO_CLOUD_SPAWN: "" },
    });
    await app.page.waitForSelector(`::-p-text(${new URL(team.url).host})`);
    await press("Use another server");
    await press("Use this computer instead");
    await app.page.waitForSelector("::-p-text(New Agent)");
  } finally {
    // app is whichever instance was started last. It ends before the server it talks to and the
    // folder it writes in.
    await app.stop();
    await team.close();
    await rm(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
});
