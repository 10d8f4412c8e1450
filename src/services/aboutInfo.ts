/** Versions of the application and of what it runs on. */
import type { AboutInfo } from "../lib/bridgeTypes.ts";
import { DEFAULT_BUILD_SETTINGS } from "../lib/buildSettings.ts";
import { getDesktopBridge } from "./desktopBridge.ts";

/**
 * Written by hand, not read from the package, so it has to change together with the dependency.
 */
const TERMINAL_VERSION = "6.0.0";
/**
 * Keys that don't count as components. Any other key of the info is listed as one, so a new field
 * appears there unless it is added here.
 */
const NAMED = ["name", "version", "commit", "channel", "buildTime", "os"];

/**
 * A missing bridge gives undefined and a rejected `about()` gives null; both fall back to
 * `browserInfo`.
 */
export async function loadAboutInfo(): Promise<AboutInfo> {
  const info = await getDesktopBridge()
    ?.about()
    .catch(() => null);
  return { ...(info ?? browserInfo()), "xterm.js": TERMINAL_VERSION } as AboutInfo;
}

function browserInfo() {
  return {
    name: "Tarnwick",
    version: DEFAULT_BUILD_SETTINGS.version,
    commit: "dev",
    channel: "web",
    buildTime: "",
    node: "—",
    v8: "—",
    chromium: /Chrome\/([\d.]+)/.exec(navigator.userAgent)?.[1] ?? "unknown",
    os: navigator.platform || "unknown",
  };
}

/** What the platform is made of, as label and version. */
export const aboutComponents = (info: AboutInfo): [label: string, version: string][] =>
  Object.entries(info).filter(([key]) => !NAMED.includes(key));

export function formatAboutText(info: AboutInfo): string {
  return [
    `Tarnwick ${info.version}`,
    `Commit: ${info.commit}`,
    `Release Track: ${info.channel}`,
    ...aboutComponents(info).map(([label, version]) => `${label}: ${version}`),
    `OS: ${info.os}`,
    ...(info.buildTime ? [`Built: ${info.buildTime}`] : []),
  ].join("\n");
}
