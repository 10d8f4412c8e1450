/** Finds out which build this is and which cloud it belongs to. */
import { execFileSync } from "node:child_process";
import { readFileSync, statSync } from "node:fs";
import path from "node:path";
import { BUILD_SETTINGS_META, type BuildSettings, DEFAULT_BUILD_SETTINGS } from "../src/lib/buildSettings.ts";

import { releasedCommit } from "./release.ts";

/**
 * What `computeBuildSettings` needs to know, passed in so that a test can point it to a folder and
 * an environment of its own.
 */
export interface BuildSource {
  /** Folder that holds package.json and the UI bundle `dist`. */
  root: string;
  /**
   * When true, TARNWICK_CONTROL_PLANE_URL has no say in the settings; the GitHub variables still
   * count.
   */
  isPackaged: boolean;
  env: NodeJS.ProcessEnv;
}

export function computeBuildSettings({ root, isPackaged, env }: BuildSource): BuildSettings {
  // `||` lets an empty released commit give way to the one that git names, whereas `??` keeps a
  // GitHub variable that is set but empty.
  const settings: BuildSettings = {
    ...DEFAULT_BUILD_SETTINGS,
    version: readVersion(root),
    commit: releasedCommit(root) || readCommit(root),
    buildTime: readBuildTime(root),
    githubOAuthClientId: env.TARNWICK_GITHUB_CLIENT_ID ?? DEFAULT_BUILD_SETTINGS.githubOAuthClientId,
    githubAppSlug: env.TARNWICK_GITHUB_APP ?? DEFAULT_BUILD_SETTINGS.githubAppSlug,
  };
  const override = isPackaged ? null : webBase(env.TARNWICK_CONTROL_PLANE_URL);
  return override ? withControlPlane(settings, override) : settings;
}

/** Everything that the default control plane serves moves along with it. */
export function withControlPlane(settings: BuildSettings, base: string, isOwn = true): BuildSettings {
  // The function as replacement keeps a `$` in `base` literal. An address without the default base
  // stays as it is.
  const moved = (address: string) => address.replace(DEFAULT_BUILD_SETTINGS.controlPlaneBase, () => base);
  return {
    ...settings,
    controlPlaneBase: base,
    webAppBase: base,
    accountServer: isOwn ? "" : base,
    downloadsBase: moved(settings.downloadsBase),
    issuesUrl: moved(settings.issuesUrl),
  };
}

function webBase(address: string | undefined): string | null {
  if (!address) return null;
  const url = URL.parse(address);
  if (url && /^https?:$/.test(url.protocol)) return address.replace(/\/+$/, "");
  console.error(`[shell] TARNWICK_CONTROL_PLANE_URL is not a web address: ${address}`);
  return null;
}

function readVersion(root: string): string {
  try {
    return JSON.parse(readFileSync(path.join(root, "package.json"), "utf8")).version;
  } catch {
    return DEFAULT_BUILD_SETTINGS.version;
  }
}

function readCommit(root: string): string {
  try {
    // Git's complaints are discarded, because a folder outside a repository is an ordinary case
    // here and leads to the empty text below.
    const git = ["-C", root, "rev-parse", "--short=12", "HEAD"];
    return execFileSync("git", git, { encoding: "utf8", stdio: ["ignore", "pipe", "ignore"] }).trim();
  } catch {
    return "";
  }
}

export function readBuildTime(root: string): string {
  try {
    // The bundle's page stands for the whole build; the result is in UTC with milliseconds.
    return statSync(path.join(root, "dist", "index.html")).mtime.toISOString();
  } catch {
    return "";
  }
}

/** The page of the UI with the settings in it. */
export function withBuildSettings(html: string, settings: BuildSettings): string {
  // Ampersands must go first: after the quotes, the `&` of a new `&quot;` would itself be escaped
  // and the page would read `&quot;` instead of a quote.
  const content = JSON.stringify(settings)
    .replace(/&/g, "&amp;")
    .replace(/"/g, "&quot;")
    .replace(/</g, "&lt;");
  // A replacement function, since settings may contain `$&`. HTML without a head tag comes back
  // unchanged, without the settings.
  return html.replace(
    /<head[^>]*>/i,
    (head) => `${head}<meta name="${BUILD_SETTINGS_META}" content="${content}">`,
  );
}
