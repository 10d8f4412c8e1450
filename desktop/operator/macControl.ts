/** Computer use on macOS, through the tools that every Mac has. */
import { execFile } from "node:child_process";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { Screen } from "../platform/types.ts";
import type { ComputerControl, OperatorScreenshot } from "./control.ts";
import { FRONT_APP, INPUT, PERMISSIONS, REQUEST_ACCESSIBILITY } from "./macScripts.ts";

/**
 * The limit that run gives each child process: osascript, screencapture, sips and open alike.
 */
const SCRIPT_TIMEOUT_MS = 15_000;
const MAX_WIDTH = 1366;
const SCREEN_RECORDING_SETTINGS =
  "x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture";

/**
 * Each method starts a short-lived system program through run or runScript, so nothing stays open
 * between calls. On other platforms permissions and requestPermission return before starting one,
 * and callers are expected to look at isSupported before using the rest.
 */
export function createMacControl(screen: Screen): ComputerControl {
  const isSupported = process.platform === "darwin";
  return {
    isSupported,
    async permissions() {
      if (!isSupported) return { platform: process.platform, screen: "unsupported", accessibility: false };
      const answer = JSON.parse(await runScript(PERMISSIONS));
      return {
        platform: process.platform,
        screen: answer.screen ? "granted" : "denied",
        accessibility: Boolean(answer.accessibility),
      };
    },
    async requestPermission(kind) {
      if (!isSupported) return;
      if (kind === "accessibility") {
        await runScript(REQUEST_ACCESSIBILITY);
        return;
      }
      // The system lists an application under Screen Recording once it has tried.
      await capture(screen, 16).catch(() => undefined);
      // Opening the settings comes after the attempted capture, so that the application is already
      // in the list when the pane appears.
      await run("open", [SCREEN_RECORDING_SETTINGS]);
    },
    capture: () => capture(screen, MAX_WIDTH),
    // A failed lookup becomes an empty name instead of a rejection.
    frontApp: () => runScript(FRONT_APP).catch(() => ""),
    async input(command) {
      await runScript(INPUT, command);
    },
    async openApp(name) {
      await run("open", ["-a", name]).catch(() => {
        throw new Error(`There's no app called ${name}.`);
      });
    },
    pause: (milliseconds) => pause(milliseconds),
  };
}

/**
 * Takes the primary screen and shrinks it to at most maxWidth, keeping its proportions. Bounds of
 * 1728×1117 with a limit of 1366 give 1366×883 and a scale of about 1.265; a narrower screen isn't
 * enlarged.
 */
async function capture(screen: Screen, maxWidth: number): Promise<OperatorScreenshot> {
  const { bounds } = screen.primary();
  const width = Math.min(maxWidth, bounds.width);
  const height = Math.round((bounds.height * width) / bounds.width);
  const folder = await mkdtemp(path.join(tmpdir(), "tarnwick-screen-"));
  const file = path.join(folder, "screen.png");
  try {
    await run("screencapture", ["-x", "-m", "-t", "png", file]);
    // The option takes the height before the width, and sips writes over the same file.
    await run("sips", ["--resampleHeightWidth", String(height), String(width), file]);
    const png = await readFile(file);
    const size = pngSize(png);
    // Multiplying a place in the picture by scale gives the place on the screen. It is taken from
    // the width in the finished PNG, not from the requested one.
    return { data: png.toString("base64"), ...size, scale: bounds.width / size.width };
  } catch {
    throw new Error("Tarnwick can't see the screen. Allow Screen Recording in System Settings.");
  } finally {
    // Runs after success and failure alike, so no picture of the screen is left in the temporary
    // folder.
    await rm(folder, { recursive: true, force: true });
  }
}

/** A PNG begins with its signature and the header chunk, which begins with the size. */
function pngSize(png: Buffer): { width: number; height: number } {
  // Eight bytes of signature, four of chunk length and four of chunk type put the width at byte 16
  // and the height at byte 20, both big-endian.
  return { width: png.readUInt32BE(16), height: png.readUInt32BE(20) };
}

/**
 * The argument travels as JSON in an argument of its own, which the script's run function reads as
 * argv[0]. It isn't spliced into the source, so quotes and line breaks in typed text can't alter
 * the script.
 */
function runScript(script: string, argument?: unknown): Promise<string> {
  const args = ["-l", "JavaScript", "-e", script];
  return run("osascript", argument === undefined ? args : [...args, JSON.stringify(argument)]);
}

/** Standard output, trimmed. The child process error repeats the whole command, so only its cause is kept. */
function run(program: string, args: string[]): Promise<string> {
  return new Promise((resolve, reject) => {
    execFile(program, args, { timeout: SCRIPT_TIMEOUT_MS }, (error, stdout, stderr) => {
      if (!error) resolve(stdout.trim());
      else if (error.killed) reject(new Error(`${program} didn't answer in time.`));
      else reject(new Error(stderr.trim() || `${program} failed (${error.code ?? error.signal}).`));
    });
  });
}
