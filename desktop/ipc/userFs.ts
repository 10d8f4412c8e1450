/** Read-only access to the configuration that this and other agent tools keep in the home folder. */
import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import { handle } from "../bridge.ts";
import type { Platform } from "../platform/types.ts";

const USER_ROOTS: readonly string[] = [".tarnwick", ".cursor", ".agents", ".claude", ".codex"];

export function registerUserFsIpc(platform: Platform): void {
  const home = platform.app.folder("home");

  handle(platform.ipc, "userfs:home", () => home);

  handle(platform.ipc, "userfs:read", async (_event, rel) => {
    const file = safeUserPath(rel, home);
    return file && readFile(file, "utf8").catch(() => null);
  });

  handle(platform.ipc, "userfs:list", async (_event, rel) => {
    const folder = safeUserPath(rel, home);
    if (!folder) return [];
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    return entries.map((entry) => ({ name: entry.name, dir: entry.isDirectory() }));
  });
}

/** The absolute path behind a home-relative one, null unless it lies in one of the readable folders. */
export function safeUserPath(rel: unknown, home: string): string | null {
  if (typeof rel !== "string" || rel === "") return null;
  const below = path
    .normalize(rel)
    .replace(/^[./\\]+/, (lead) => (lead.includes("..") ? "" : lead))
    .replace(/^[/\\]+/, "");
  const root = below.split(/[/\\]/, 1)[0] ?? "";
  if (!USER_ROOTS.includes(root)) return null;
  const full = path.resolve(home, below);
  const rootFolder = path.resolve(home, root);
  return full === rootFolder || full.startsWith(rootFolder + path.sep) ? full : null;
}
