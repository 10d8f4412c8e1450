/** Hosts that the user may want to connect to, and a first look at one. */
import { messageOf } from "../../lib/messageOf.ts";
import { createLocalStore } from "../localStore.ts";
import type { SshTarget } from "../ssh.ts";
import { withAdvice } from "./advice.ts";
import { execHere, runSshCommand } from "./thisComputer.ts";

export interface SshConfigHost {
  alias: string;
  hostName?: string;
  user?: string;
  port?: number;
}

export async function readSshConfigHosts(): Promise<SshConfigHost[]> {
  try {
    return parseSshConfig((await execHere('cat "$HOME/.ssh/config" 2>/dev/null || true')).stdout);
  } catch {
    return [];
  }
}

/** The first entry of a name counts; patterns are no hosts. */
export function parseSshConfig(text: string): SshConfigHost[] {
  // A repeated name never replaces the entry in the map. Its block still gets an object as the
  // current one, so its settings land there and not on the first entry.
  const hosts = new Map<string, SshConfigHost>();
  let current: SshConfigHost | undefined;
  for (const line of text.split("\n")) {
    const [, keyword = "", value = ""] = /^\s*([^\s#]\S*)\s+(.*\S)/.exec(line) ?? [];
    switch (keyword.toLowerCase()) {
      case "host": {
        // Of "web web-alias" only "web" is kept. A line of nothing but patterns leaves no current
        // host, so the settings below it are passed over until the next Host line.
        const alias = value.split(/\s+/).find((pattern) => !/[*?!]/.test(pattern));
        current = alias ? { alias } : undefined;
        if (current && !hosts.has(current.alias)) hosts.set(current.alias, current);
        break;
      }
      case "hostname":
        if (current) current.hostName = value;
        break;
      case "user":
        if (current) current.user = value;
        break;
      case "port":
        // A port that is zero or no number leaves the field unset.
        if (current && Number(value)) current.port = Number(value);
    }
  }
  return [...hosts.values()];
}

const MAX_RECENT = 8;
const recents = createLocalStore<string[]>({
  key: "tarnwick.ssh.recents",
  read: (stored) => (Array.isArray(stored) ? stored.filter((text) => typeof text === "string") : []),
});

/** The hosts as the user entered them, newest first. */
export const loadSshRecents = (): string[] => recents.get();

export function addSshRecent(text: string): void {
  const entry = text.trim();
  // An entry used again moves to the front instead of appearing twice, and a ninth pushes out the
  // oldest.
  if (entry)
    recents.set((texts) => [entry, ...texts.filter((other) => other !== entry)].slice(0, MAX_RECENT));
}

const PROBE_SECONDS = 12;

export async function testSshConnection(
  target: SshTarget,
): Promise<{ ok: true } | { ok: false; error: string }> {
  try {
    const output = await runSshCommand(target, "echo __tw_ok__", PROBE_SECONDS);
    // The marker is searched for anywhere in the output, since a login shell may print a greeting
    // around it.
    if (output.includes("__tw_ok__")) return { ok: true };
    return { ok: false, error: withAdvice(output, target) || "Connection failed (no response)." };
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}

/**
 * A pattern that matches nothing stays as it is written and fails the test for .git. The closing
 * "true" keeps a last folder without a repository from making the whole command fail.
 */
const LIST_REPOS = `sh -c 'echo "$HOME"; for folder in "$HOME"/* "$HOME"/src/* "$HOME"/code/* "$HOME"/projects/*; do [ -d "$folder/.git" ] && echo "$folder"; done; true'`;

/** The home folder, then the repositories where people usually keep them. */
export async function listRemoteRepos(target: SshTarget): Promise<string[]> {
  const lines = (await runSshCommand(target, LIST_REPOS)).split("\n").map((line) => line.trim());
  // Only absolute paths pass, which drops blank lines and most of what a login shell prints. The
  // set keeps the order, so the home folder stays ahead of the repositories.
  return [...new Set(lines.filter((line) => line.startsWith("/")))];
}
