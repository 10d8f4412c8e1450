/** Rough text tests for commands that the user wants to be asked about whatever the rules say. */
import type { Protections } from "./choices.ts";

/**
 * Whole words anywhere in the command: "sudo rm x" matches, "format" doesn't.
 */
const DELETES = /\b(rm|rmdir|unlink|shred)\b/;
/**
 * These can be ordinary words too, so protectionViolation also wants a slash or backslash in the
 * command.
 */
const DELETES_ON_WINDOWS = /\b(del|erase|rd)\b/i;
/**
 * The name must end at a separator, so ".env.local" and ".ssh/config" match but ".gitignore"
 * doesn't.
 */
const SENSITIVE =
  /(^|[\s/=:"'])(\.env(\.\w+)?|\.git|\.gitconfig|\.ssh|\.aws|\.npmrc|\.netrc|\.pgpass|\.kube|\.docker|id_rsa|id_ed25519)(?=[\s/"':]|$)/i;
const ABSOLUTE_PATH = /(?:^|\s)(\/[^\s"']*)/g;
const HARMLESS_PLACE = /^\/(usr|bin|opt|etc\/hosts|dev\/null|tmp)(?![\w.-])/;
const CLIMBS = /(^|[\s=])\.\.([/\\\s]|$)/;
const OPENS_URL = /\b(open|xdg-open|start|sensible-browser)\b.*https?:\/\//;

function outsidePath(command: string, root: string): string | undefined {
  const base = root.replace(/\/+$/, "");
  for (const [, path] of command.matchAll(ABSOLUTE_PATH)) {
    if (!path || HARMLESS_PLACE.test(path)) continue;
    // The added slash keeps "/home/u/private" outside the root "/home/u/p". Without a root, each
    // remaining path is outside.
    if (!base || (path !== base && !path.startsWith(`${base}/`))) return path;
  }
  return undefined;
}

/**
 * Answers the reason for the first protection broken, or undefined.
 */
export function protectionViolation(text: string, on: Protections, root: string): string | undefined {
  const command = text.trim();
  if (!command) return undefined;
  if (
    on.fileDeletion &&
    (DELETES.test(command) || (DELETES_ON_WINDOWS.test(command) && /[/\\]/.test(command)))
  )
    return "Deletes files (file-deletion protection is on).";
  if (on.dotfiles && SENSITIVE.test(command))
    return "Touches a sensitive dotfile or secret (.env/.git/.ssh… protection is on).";
  if (on.externalFiles) {
    const path = outsidePath(command, root);
    if (path) return `Accesses a path outside the workspace (${path}). External-file protection is on.`;
    if (CLIMBS.test(command))
      return "Uses a `..` path that may escape the workspace (external-file protection is on).";
  }
  if (on.browser && OPENS_URL.test(command)) return "Opens a URL in the browser (browser protection is on).";
  return undefined;
}
