/** The one browser process behind all windows, and the connection to it. */
import { spawn } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import type { Protocol } from "puppeteer-core";
import type { CDPSession } from "puppeteer-core/internal/api/CDPSession.js";
// The library's connection alone: as a whole it would take a quarter of a second of every start to load.
import { Connection } from "puppeteer-core/internal/cdp/Connection.js";
import { PipeTransport } from "puppeteer-core/internal/node/PipeTransport.js";
import { removeOldMessages } from "./largeMessage.ts";
import { preparePreferences } from "./profile.ts";

export type { CDPSession };
export type TargetInfo = Protocol.Target.TargetInfo;

const MAX_COMPLAINT = 2000;

export interface Browser {
  /** Commands and events of the browser as a whole. */
  session: CDPSession;
  version: string;
  pid: number;
  /** Folder of the browser's own files. */
  profile: string;
  attach(targetId: string): Promise<CDPSession>;
  waitForTarget(test: (target: TargetInfo) => boolean): Promise<TargetInfo>;
  /** Answers the target id of the tools' window. */
  openDevTools(targetId: string): Promise<string>;
  close(): Promise<void>;
}

export interface BrowserOptions {
  executable: string;
  profile: string;
  headless: boolean;
  /** Remote debugging on this port of 127.0.0.1. */
  debugPort?: string;
  firstPage: string;
  /** Size of the first window; later ones are as the user left them. */
  size: { width: number; height: number };
  position?: { x: number; y: number };
  /** The browser has ended; `crash` says why when neither the user nor the shell has closed it. */
  closed: (crash: string | null) => void;
}

/** Chromium's sandbox refuses root; the second flag hides the warning about the first. */
export const rootArguments = (): string[] =>
  process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : [];

const UNUSED_FEATURES = [
  // A page in a frame would have a storage of its own, which the windows that it opens don't know.
  "ThirdPartyStoragePartitioning",
  "LocalNetworkAccessChecks",
  "Translate",
  "MediaRouter",
  "OptimizationHints",
  "GlobalMediaControls",
  "SpareRendererForSitePerProcess",
].join();

function browserArguments(options: BrowserOptions): string[] {
  const { headless, debugPort, firstPage, position, profile } = options;
  return [
    `--user-data-dir=${profile}`,
    `--app=${firstPage}`,
    ...(position ? [`--window-position=${position.x},${position.y}`] : []),
    "--class=Tarnwick",
    // The browser ends with this pipe, however the shell ends.
    "--remote-debugging-pipe",
    // A window of an application, not a browser that greets, updates, synchronises and reports.
    "--no-first-run",
    "--no-default-browser-check",
    "--disable-search-engine-choice-screen",
    "--hide-crash-restore-bubble",
    "--disable-infobars",
    // Pages in frames may print: in the system's window, not over the whole application.
    "--disable-print-preview",
    "--disable-background-networking",
    "--disable-component-update",
    "--disable-default-apps",
    "--disable-sync",
    "--disable-breakpad",
    "--metrics-recording-only",
    // The profile holds no passwords, so it needs no keychain.
    "--password-store=basic",
    "--use-mock-keychain",
    // Without this switch, minutes of drafts and unsaved texts are lost when the computer stops.
    "--enable-aggressive-domstorage-flushing",
    // Agents go on working while the window is covered or minimised.
    "--disable-background-timer-throttling",
    "--disable-backgrounding-occluded-windows",
    "--disable-renderer-backgrounding",
    // A page that waits for a blocking prompt doesn't hang.
    "--disable-hang-monitor",
    // Shared memory of containers is too small for pages.
    "--disable-dev-shm-usage",
    "--enable-unsafe-extension-debugging",
    // The page talks to the local services; other sites never run with its rights. No process waits for a next site.
    `--disable-features=${UNUSED_FEATURES}`,
    // A registered page that never stops computing must not freeze the UI.
    "--isolate-origins=https://artifact.tarnwick.localhost",
    // An application under development must not freeze another one on another port of the same host.
    "--enable-features=OriginKeyedProcessesByDefault,BlockingFocusWithoutUserActivation",
    ...(headless ? ["--headless=new", "--mute-audio", "--screen-info={1920x1080}"] : []),
    ...(debugPort ? [`--remote-debugging-port=${debugPort}`, "--remote-debugging-address=127.0.0.1"] : []),
    ...rootArguments(),
  ];
}

interface BrowserProcess {
  pid: number;
  connection: Connection;
  /** Null after an ordinary end. */
  ended: Promise<string | null>;
  /** What it said so far, for the case that it doesn't start. */
  complaint(): string;
}

function startProcess(options: BrowserOptions): BrowserProcess {
  const child = spawn(options.executable, browserArguments(options), {
    // Keys that end the shell in a terminal are not for the browser, which is closed in good order.
    detached: true,
    // Builds without keys for Google's services would complain about that in every window.
    env: {
      ...process.env,
      GOOGLE_API_KEY: "no",
      GOOGLE_DEFAULT_CLIENT_ID: "no",
      GOOGLE_DEFAULT_CLIENT_SECRET: "no",
    },
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
  });
  let said = "";
  child.stderr?.setEncoding("utf8").on("data", (text: string) => {
    said = (said + text).slice(-MAX_COMPLAINT);
  });
  // A browser that a page keeps too busy to close would stand there without its shell, and hold the profile.
  process.once("exit", () => child.exitCode === null && child.kill("SIGKILL"));
  const ended = new Promise<string | null>((resolve) => {
    child.once("exit", (code, signal) => resolve(code === 0 ? null : (signal ?? `exit code ${code}`)));
    child.once("error", (error) => {
      said = error.message;
      resolve(error.message);
    });
  });
  const [, , , input, output] = child.stdio as unknown as [never, never, never, Writable, Readable];
  const NO_TIMEOUT = 0;
  const connection = new Connection("", new PipeTransport(input, output), 0, NO_TIMEOUT);
  return { pid: child.pid ?? 0, connection, ended, complaint: () => said.trim() };
}

/** Resolves when the browser answers. */
async function openSession(
  { connection, ended, complaint }: BrowserProcess,
  name: string,
): Promise<CDPSession> {
  const attached = connection.send("Target.attachToBrowserTarget").catch(() => null);
  const answer = await Promise.race([attached, ended.then(() => null)]);
  const session = answer && connection.session(answer.sessionId);
  if (session) return session;
  throw new Error(
    `${name} ended before it showed a window${complaint() && `: ${complaint()}`}\n` +
      "Start it in a terminal to see why, or name another program in TARNWICK_CHROMIUM.",
  );
}

export async function launchBrowser(options: BrowserOptions): Promise<Browser> {
  // Without them it still shows the window.
  await preparePreferences(options.profile, options.firstPage, options.size).catch(() => undefined);
  const running = startProcess(options);
  await removeOldMessages(options.profile);
  const { connection, ended } = running;
  const session = await openSession(running, options.executable);
  void ended.then(options.closed);
  const targets = new Map<string, TargetInfo>();
  const waiting = new Set<(target: TargetInfo) => void>();
  const update = ({ targetInfo }: { targetInfo: TargetInfo }) => {
    targets.set(targetInfo.targetId, targetInfo);
    for (const look of waiting) look(targetInfo);
  };
  session.on("Target.targetCreated", update);
  session.on("Target.targetInfoChanged", update);
  session.on("Target.targetDestroyed", ({ targetId }) => targets.delete(targetId));
  await session.send("Target.setDiscoverTargets", { discover: true });

  async function attach(targetId: string): Promise<CDPSession> {
    const { sessionId } = await session.send("Target.attachToTarget", { targetId, flatten: true });
    const attached = connection.session(sessionId);
    if (!attached) throw new Error("The browser ended.");
    return attached;
  }

  const { product } = await session.send("Browser.getVersion");
  return {
    session,
    version: product.replace(/^.*\//, ""),
    pid: running.pid,
    profile: options.profile,
    attach,
    waitForTarget(test) {
      const known = [...targets.values()].find(test);
      if (known) return Promise.resolve(known);
      return new Promise((resolve) => {
        const look = (target: TargetInfo) => {
          if (!test(target)) return;
          waiting.delete(look);
          resolve(target);
        };
        waiting.add(look);
      });
    },
    async openDevTools(targetId) {
      // Newer than the published protocol types.
      const command = "Target.openDevTools" as "Target.activateTarget";
      const opened = (await session.send(command, { targetId })) as unknown as { targetId: string };
      // Their page waits for a debugger, like every page that opens under one.
      await (await attach(opened.targetId)).send("Runtime.runIfWaitingForDebugger");
      return opened.targetId;
    },
    async close() {
      session.send("Browser.close").catch(() => {});
      await ended;
    },
  };
}
