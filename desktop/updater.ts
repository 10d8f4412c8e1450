/** Keeps an installed build current; a source checkout has no updates to install. */

import { spawn } from "node:child_process";
import path from "node:path";
import type { UpdateStatus, UpdateTrack } from "../src/lib/bridgeTypes.ts";
import type { BuildSettings } from "../src/lib/buildSettings.ts";
import { messageOf } from "../src/lib/messageOf.ts";
import { emit, handle } from "./bridge.ts";
import type { HostWindow, Platform } from "./platform/types.ts";
import { readPreference, writePreference } from "./preferenceFile.ts";
import { hasFailedToStart } from "./release.ts";
import type { Release } from "./updateFeed.ts";

/** Loaded on first use: most starts of a source checkout never need it. */
const loadFeed = () => import("./updateFeed.ts");

/**
 * Delay in milliseconds before the first check; a message about a failed installation is shown at
 * the same moment.
 */
const FIRST_CHECK_MS = 4000;
export const RECHECK_INTERVAL_MS = 900_000;
/**
 * Five minutes, measured between checks that were caused by focus; checks by interval or by hand
 * don't count towards it.
 */
export const FOCUS_RECHECK_THROTTLE_MS = 300_000;

/**
 * Accepts any value, since it comes from a preference file or from a page. Whatever isn't exactly
 * "early", a missing value included, means stable.
 */
const parseTrack = (value: unknown): UpdateTrack => (value === "early" ? "early" : "stable");
/**
 * The stable track is published under the channel name "latest", so the two names must not be
 * mixed up.
 */
export const feedChannel = (track: UpdateTrack): string => (track === "early" ? "early" : "latest");

/**
 * initUpdater comes first and is meant to be called once, as it registers handlers and timers;
 * installOnQuit comes last.
 */
export interface Updater {
  initUpdater(): void;
  getChannel(): UpdateTrack;
  setChannel(track: unknown): UpdateTrack;
  checkForUpdates(manual: boolean): Promise<void>;
  /** While quitting: stops the checks and runs a downloaded installer. */
  installOnQuit(): Promise<void>;
}

/**
 * Track, last status, running download and finished installer live in this closure, and the
 * functions below share them. Several awaits can be pending at once, so a callback checks that its
 * download is still the current one before it touches them.
 */
export function createUpdater(
  platform: Platform,
  /** Asked at each check: a team's server hands out its own releases. */
  settings: Pick<BuildSettings, "version" | "downloadsBase">,
  getWindow: () => HostWindow | null,
): Updater {
  const { app } = platform;
  const trackFile = path.join(app.folder("userData"), "update-channel.json");
  const folder = path.join(app.folder("userData"), "updates");
  const feed = () => `${settings.downloadsBase}/desktop`;
  let track = parseTrack(readPreference(trackFile, "channel"));
  let lastStatus: UpdateStatus | null = null;
  // Known in memory alone: after a new start nothing counts as downloaded until a check has
  // offered the release again.
  let downloaded: { file: string; release: Release } | null = null;
  /** The one download, whichever check asked for it; replaced when the track changes. */
  let download: { release: Release; abort: AbortController; isAskedFor: boolean } | null = null;
  let restartAfterInstall = false;
  const timers: NodeJS.Timeout[] = [];

  // The status is remembered before it is sent, so a page that loads later, or a moment without a
  // window, loses nothing: update:getStatus answers with it.
  function report(status: UpdateStatus): void {
    lastStatus = status;
    emit(getWindow()?.page, "update:status", status);
  }

  function setChannel(value: unknown): UpdateTrack {
    const next = parseTrack(value);
    // Worked out before track is overwritten. Choosing the same track again gives up nothing, and
    // with no download running or finished the new track simply applies from the next check on.
    const obsolete = next !== track && (download || downloaded);
    track = next;
    void writePreference(trackFile, "channel", track);
    if (obsolete) {
      // A build of the other track is no longer wanted, and what was reported about it no longer true.
      download?.abort.abort();
      // Cleared at once, before the aborted download settles. Its callbacks then find that they
      // are no longer current and stay silent instead of reporting the abort as an error.
      download = null;
      downloaded = null;
      void checkForUpdates(false);
    }
    return track;
  }

  const failsHere = ({ version }: Release) => hasFailedToStart(app.folder("resources"), version);

  /** The newer release, or null; its download goes on in the background. */
  async function check(manual: boolean): Promise<Release | null> {
    // The track can change while the feed is being fetched; a release found for the former track
    // is then not offered.
    const checkedTrack = track;
    report({ status: "checking" });
    try {
      const { findRelease } = await loadFeed();
      const release = await findRelease(
        feed(),
        feedChannel(checkedTrack),
        settings.version,
        AbortSignal.timeout(30_000),
      );
      // A release that has failed to start here counts as up to date in the status but is still
      // returned, so that a manual check can explain it.
      if (!release || failsHere(release)) report({ status: "up-to-date" });
      else if (checkedTrack === track) offer(release, manual);
      return release;
    } catch (error) {
      report({ status: "error", message: messageOf(error) });
      // Passed on so that checkForUpdates can decide whether the user sees a dialog; the status
      // above is reported either way.
      throw error;
    }
  }

  // Releases are compared by hash, not by version, so a build published again under the same
  // version with other content is downloaded anew. A finished one is announced again, a running
  // one is joined, and any other replaces the running download.
  function offer(release: Release, manual: boolean): void {
    const { version } = release;
    const isReady = downloaded?.release.sha512 === release.sha512;
    report({ status: isReady ? "downloaded" : "available", version });
    if (isReady) return;
    if (download?.release.sha512 === release.sha512) {
      // A manual check that joins a silent download makes its failure worth a dialog. A later
      // silent check can't take that back.
      download.isAskedFor ||= manual;
      return;
    }
    download?.abort.abort();
    const current = { release, abort: new AbortController(), isAskedFor: manual };
    download = current;
    // Lies below every real percentage, so that a first report of 0 gets through.
    let lastPercent = -1;
    const options = {
      signal: current.abort.signal,
      onProgress: (percent: number) => {
        // Sends a percentage once: progress of 41, 41, 42 gives two statuses. A download that has
        // been replaced sends none.
        if (percent === lastPercent || download !== current) return;
        lastPercent = percent;
        report({ status: "downloading", percent });
      },
    };
    // Not awaited: the check resolves as soon as the download has been started, and the outcome
    // arrives through the status.
    loadFeed()
      .then(({ downloadRelease }) => downloadRelease(feed(), release, folder, options))
      .then((file) => {
        if (download !== current) return;
        downloaded = { file, release };
        report({ status: "downloaded", version });
      })
      .catch((error: unknown) => {
        if (download !== current) return;
        report({ status: "error", message: messageOf(error) });
        if (current.isAskedFor) tell("error", "Couldn't download the update.", messageOf(error));
      })
      .finally(() => {
        // A replaced download must not clear its successor. After a failure this also lets the
        // next check try the same release again.
        if (download === current) download = null;
      });
  }

  // Nobody waits for the dialog to be closed, and a dialog that fails is ignored, so telling can't
  // hold up or break a check.
  function tell(kind: "info" | "error", message: string, detail: string): void {
    const options = { title: "Tarnwick", message, detail, buttons: ["OK"], kind };
    void platform.dialogs.message(getWindow(), options).catch(() => {});
  }

  // Doesn't pass on a failed check, so the timers and the focus listener can call it without
  // handling errors. A silent caller learns of failures through the status alone.
  async function checkForUpdates(manual: boolean): Promise<void> {
    if (!app.isPackaged) {
      if (manual) {
        const detail = "Run the packaged Tarnwick build to check for updates.";
        tell("info", "Updates are only available in the installed app.", detail);
      }
      return;
    }
    try {
      const release = await check(manual);
      if (!manual) return;
      if (!release) {
        tell("info", "You're up to date.", `Tarnwick ${settings.version} is the latest ${track} build.`);
      } else if (failsHere(release)) {
        const detail = `Tarnwick ${settings.version} stays until there is a newer one.`;
        tell("error", `Tarnwick ${release.version} doesn't start on this computer.`, detail);
      }
    } catch (error) {
      if (manual) tell("error", "Couldn't check for updates.", messageOf(error));
    }
  }

  // The handlers are registered in a source checkout too, so that its pages get answers; the
  // timers and the focus listener are for packaged builds.
  function initUpdater(): void {
    const { ipc } = platform;
    handle(ipc, "update:check", () => checkForUpdates(true));
    handle(ipc, "update:getChannel", () => track);
    handle(ipc, "update:setChannel", (_event, value) => setChannel(value));
    handle(ipc, "update:getStatus", () => lastStatus);
    handle(ipc, "update:install", async () => {
      if (!downloaded) return;
      // Set before asking, because installOnQuit may run while the answer is still pending. If the
      // answer is false, the flag falls back, and a later ordinary quit installs without a
      // restart.
      restartAfterInstall = true;
      restartAfterInstall = await platform.askToQuit();
    });
    if (!app.isPackaged) return;

    // From the installer or the launcher, which have no window; whatever starts from here must not tell it again.
    const trouble = process.env.TARNWICK_UPDATE_TROUBLE;
    delete process.env.TARNWICK_UPDATE_TROUBLE;
    const checkSilently = () => void checkForUpdates(false);
    const begin = () => {
      if (trouble) tell("error", "The update couldn't be installed.", trouble);
      checkSilently();
    };
    timers.push(setTimeout(begin, FIRST_CHECK_MS), setInterval(checkSilently, RECHECK_INTERVAL_MS));
    // Makes the first focus check at once, whatever the clock says.
    let lastFocusCheck = Number.NEGATIVE_INFINITY;
    app.on("window-focus", () => {
      if (Date.now() - lastFocusCheck < FOCUS_RECHECK_THROTTLE_MS) return;
      lastFocusCheck = Date.now();
      checkSilently();
    });
  }

  async function installOnQuit(): Promise<void> {
    // The list also holds the interval; in Node clearTimeout stops both kinds.
    for (const timer of timers) clearTimeout(timer);
    download?.abort.abort();
    // The file has lain in a folder that other programs can write to.
    if (!downloaded) return;
    const { isIntact } = await loadFeed();
    // Compared with the release kept in memory from the feed. A file that no longer matches is not
    // run, and the application quits without updating.
    if (!(await isIntact(downloaded.file, downloaded.release))) return;
    // Detached, with no shared streams and with unref below, the installer can outlive this
    // process, which it has to do while the application quits. It learns the place of the
    // installation and this process's id from the environment.
    const installer = spawn(downloaded.file, restartAfterInstall ? ["--silent", "--restart"] : ["--silent"], {
      detached: true,
      stdio: "ignore",
      env: {
        ...process.env,
        TARNWICK_INSTALLED_AT: app.folder("resources"),
        TARNWICK_PARENT_PID: String(process.pid),
      },
    });
    // Without a listener, a failed start would be thrown as an uncaught exception during the quit.
    installer.on("error", (error) => console.error("[updater] the update could not be installed:", error));
    installer.unref();
  }

  return { initUpdater, getChannel: () => track, setChannel, checkForUpdates, installOnQuit };
}
