/** Links of the form `tarnwick://<action>?<query>`. */

import type { MenuCommand } from "../src/lib/bridgeTypes.ts";
import { isRecord } from "../src/lib/isRecord.ts";
import { readTargetLink } from "../src/lib/target.ts";
import { readTeamAddress } from "../src/lib/teamLink.ts";

export const DEEP_LINK_SCHEME = "tarnwick";
const PREFIX = `${DEEP_LINK_SCHEME}://`;

/** The command that a link stands for; null for a link that is not one of ours or lacks something. */
export function parseDeepLink(rawUrl: string): MenuCommand | null {
  if (!rawUrl.startsWith(PREFIX)) return null;
  const url = URL.parse(rawUrl);
  if (!url) return null;
  const parameter = (name: string) => url.searchParams.get(name) ?? "";

  switch ((url.host + url.pathname).replace(/\/+$/, "").toLowerCase()) {
    case "clone":
    case "vscode.git/clone": {
      const arg = { url: parameter("url"), ref: parameter("ref") };
      return isSafeArgument(arg.url) ? { command: "clone-url", arg } : null;
    }
    case "open": {
      const arg = { owner: parameter("owner"), repo: parameter("repo"), ref: parameter("ref") };
      return arg.owner && arg.repo ? { command: "open-remote-repo", arg } : null;
    }
    case "ssh": {
      const arg = { host: parameter("host"), folder: parameter("folder") };
      return isSafeArgument(arg.host) ? { command: "open-ssh", arg } : null;
    }
    case "install-mcp": {
      const name = parameter("name");
      const def = decodeMcpConfig(parameter("config"));
      return name && def ? { command: "install-mcp", arg: { name, def } } : null;
    }
    case "show":
      return readTargetLink(rawUrl) ? { command: "show-target", arg: rawUrl } : null;
    case "team": {
      const address = readTeamAddress(parameter("server"));
      return address ? { command: "use-team-server", arg: address } : null;
    }
    case "module": {
      const id = parameter("id");
      return /^[a-z]{2,16}$/.test(id) ? { command: "open-module", arg: id } : null;
    }
    default:
      return null;
  }
}

/** Any web page can make a link, and this text becomes an argument of git or ssh: it must not be an option. */
const isSafeArgument = (text: string) => text !== "" && !text.trimStart().startsWith("-");

/** URL-safe Base64 of a JSON record. */
export function decodeMcpConfig(value: string): Record<string, unknown> | null {
  try {
    const text = Buffer.from(value, "base64url").toString("utf8");
    const def: unknown = JSON.parse(text);
    return isRecord(def) ? def : null;
  } catch {
    return null;
  }
}

/** Whatever comes for the scheme, also in a form that is none of ours: any web page may have written it. */
export const isLink = (arg: string): boolean => arg.toLowerCase().startsWith(`${DEEP_LINK_SCHEME}:`);
export const deepLinkFromArgv = (args: readonly string[]): string | undefined =>
  args.find((arg) => arg.startsWith(PREFIX));
