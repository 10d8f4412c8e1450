/** Starts the real application for a test: its own home, data, ports and services, no display. */
import { type ChildProcess, execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { promisify } from "node:util";
import puppeteer, { type Browser, type Page, TimeoutError } from "puppeteer-core";
import { freePort } from "../system/testing/freePort.ts";

const ROOT = path.resolve(import.meta.dirname, "..");
const START_MS = 60_000;
const PAGE_MS = 5000;
const STOP_MS = 15_000;
const LOOK_MS = 3000;

export interface StartOptions {
  /** Where an earlier start has left its data. Without it a new home is made, which goes away at the end. */
  home?: string;
  args?: string[];
  env?: Record<string, string>;
  /** Another entry script than the application's. */
  entry?: string;
  /** Of an installed build, which chooses its own folders and the account's address. */
  launcher?: string;
  /** One that runs already, for several people in a workspace. */
  controlPlaneUrl?: string;
  /** Runs before the start, with the home folder that the application will see. */
  prepare?: (home: string) => Promise<void>;
}

export interface Tarnwick {
  /** The main window's page. */
  page: Page;
  browser: Browser;
  home: string;
  userData: string;
  orchestratorUrl: string;
  controlPlaneUrl: string;
  shell: ChildProcess;
  /** When the process was started, in milliseconds. */
  startedAt: number;
  /** What the shell wrote so far. */
  output(): string;
  /** Launches the application once more; answers the exit code of that launch. */
  launchAgain(...args: string[]): Promise<number | null>;
  /** Renews `browser` and `page` after the browser has ended and come back. */
  reconnect(): Promise<void>;
  stop(): Promise<void>;
}

/** As `./tarnwick` does it before each start; here once for each file. */
let building: Promise<unknown> | undefined;
function buildChanges(): Promise<unknown> {
  building ??= promisify(execFile)(path.join(ROOT, "scripts/build.sh"), ["--if-changed"]);
  return building;
}

/** One look that fails, as the page changes just then, ends Puppeteer's own waiting for an element without a word. */
function lookAgainAndAgain(page: Page): void {
  const look = page.waitForSelector.bind(page) as Page["waitForSelector"];
  page.waitForSelector = async (selector, options) => {
    for (const deadline = Date.now() + (options?.timeout ?? START_MS); ; )
      try {
        const timeout = Math.min(LOOK_MS, Math.max(1, deadline - Date.now()));
        return await look(selector, { ...options, timeout });
      } catch (error) {
        if (!(error instanceof TimeoutError) || Date.now() >= deadline) throw error;
      }
  };
}

/** An installed build opens its debugging to nobody: its browser is asked instead. */
async function debuggedBrowser(home: string, port: number): Promise<string> {
  const file = path.join(home, "browser.sh");
  const command = `exec chromium --remote-debugging-port=${port} --remote-debugging-address=127.0.0.1 "$@"`;
  await writeFile(file, `#!/bin/sh\n${command}\n`, { mode: 0o755 });
  return file;
}

/** Where the account is, as the window knows it. */
const accountOf = (page: Page): Promise<string> =>
  page.$eval(
    'meta[name="tarnwick-build"]',
    (meta) => JSON.parse(meta.getAttribute("content") ?? "").webAppBase,
  );

export async function startTarnwick(options: StartOptions = {}): Promise<Tarnwick> {
  if (!options.entry && !options.launcher) await buildChanges();
  const home = options.home ?? (await mkdtemp(path.join(os.tmpdir(), "tarnwick-e2e-")));
  const userData = path.join(home, options.launcher ? ".config/Tarnwick" : "data");
  await mkdir(userData, { recursive: true });
  await options.prepare?.(home);
  const debugPort = await freePort();
  const orchestratorPort = await freePort();
  const controlPlanePort = await freePort();
  const orchestratorUrl = `http://127.0.0.1:${orchestratorPort}`;
  let controlPlaneUrl = options.controlPlaneUrl ?? `http://127.0.0.1:${controlPlanePort}`;
  const env: NodeJS.ProcessEnv = {
    ...process.env,
    HOME: home,
    XDG_CONFIG_HOME: "",
    XDG_DATA_HOME: "",
    TARNWICK_HEADLESS: "1",
    // Pages that the application opens must not appear on the desktop of whoever runs the tests.
    DISPLAY: "",
    WAYLAND_DISPLAY: "",
    TARNWICK_USER_DATA: userData,
    TARNWICK_DEBUG_PORT: String(debugPort),
    TARNWICK_ORCHESTRATOR_URL: orchestratorUrl,
    TARNWICK_CONTROL_PLANE_URL: controlPlaneUrl,
    ...(!options.entry && { TARNWICK_PROGRAMS: path.join(ROOT, ".cache/application") }),
    ...(options.controlPlaneUrl && { TARNWICK_NO_CLOUD_SPAWN: "1" }),
    ...options.env,
  };
  if (options.launcher) env.TARNWICK_CHROMIUM = await debuggedBrowser(home, debugPort);
  const entry = options.entry ?? path.join(ROOT, "desktop", "main.js");
  const [program, ...first] = options.launcher ? [options.launcher] : [process.execPath, entry];
  const launch = (args: string[]) =>
    spawn(program as string, [...first, ...args], { cwd: home, env, stdio: ["ignore", "pipe", "pipe"] });

  let output = "";
  const startedAt = Date.now();
  const shell = launch(options.args ?? []);
  for (const stream of [shell.stdout, shell.stderr]) stream.on("data", (chunk) => (output += chunk));

  const hasEnded = () => shell.exitCode !== null || shell.signalCode !== null;
  async function poll<T>(what: string, read: () => Promise<T | null | undefined>): Promise<T> {
    for (const deadline = Date.now() + START_MS; ; await delay(50)) {
      const value = await read().catch(() => null);
      if (value) return value;
      // An installed build that updates itself goes on in another process.
      if (hasEnded() && !options.launcher)
        throw new Error(`The shell ended with ${shell.exitCode ?? shell.signalCode}.`);
      if (Date.now() > deadline) throw new Error(`Waited too long for ${what}.`);
    }
  }
  let browser: Browser | null = null;
  async function stop(): Promise<void> {
    await browser?.disconnect();
    if (!hasEnded()) {
      const ended = once(shell, "exit");
      shell.kill("SIGTERM");
      const patience = new AbortController();
      await Promise.race([ended, delay(STOP_MS, undefined, { signal: patience.signal }).catch(() => {})]);
      patience.abort();
      if (!hasEnded()) {
        shell.kill("SIGKILL");
        await ended;
      }
    }
    if (!options.home) await rm(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }

  async function connect() {
    const browserURL = `http://127.0.0.1:${debugPort}`;
    const { page, connected } = await poll("the page", async () => {
      const connected = await puppeteer.connect({ browserURL, defaultViewport: null });
      for (const deadline = Date.now() + PAGE_MS; Date.now() < deadline; await delay(50)) {
        const page = (await connected.pages()).find((page) => page.url().startsWith("http"));
        if (page) return { page, connected };
      }
      // Whoever connects while a page is dead never learns that it has come back.
      await connected.disconnect();
      return null;
    });
    browser = connected;
    page.setDefaultTimeout(START_MS);
    lookAgainAndAgain(page);
    await page.waitForSelector("#root > *", { timeout: START_MS });
    return { page, browser: connected };
  }

  try {
    const window = await connect();
    if (options.launcher) controlPlaneUrl = await accountOf(window.page);
    if (!options.entry) await poll(`the service at ${controlPlaneUrl}`, () => fetch(controlPlaneUrl));
    const tarnwick: Tarnwick = {
      ...window,
      home,
      userData,
      orchestratorUrl,
      controlPlaneUrl,
      shell,
      startedAt,
      output: () => output,
      async launchAgain(...args) {
        const [code] = await once(launch(args), "exit");
        return code as number | null;
      },
      async reconnect() {
        Object.assign(tarnwick, await connect());
      },
      stop,
    };
    return tarnwick;
  } catch (error) {
    await stop();
    throw new Error(`${(error as Error).message}\nThe shell said:\n${output}`, { cause: error });
  }
}
