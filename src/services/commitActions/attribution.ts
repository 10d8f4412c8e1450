import { buildSettings } from "../../lib/buildSettings.ts";
import { loadSettings } from "../settings/appSettings.ts";

/** Says in the commit that Tarnwick had a part in it, where the user wants that said. */
export function addCommitAttribution(message: string): string {
  const { commitAttribution, attributionStyle } = loadSettings();
  if (!commitAttribution) return message;
  const line =
    attributionStyle === "co-authored-by"
      ? `Co-authored-by: Tarnwick <${buildSettings.agentEmail}>`
      : "Made with Tarnwick";
  return message.includes(line) ? message : `${message.trimEnd()}\n\n${line}`;
}

export function addPrAttribution(body: string): string {
  if (!loadSettings().prAttribution) return body;
  const footer = `🪡 Made with [Tarnwick](${buildSettings.webAppBase})`;
  if (body.includes(footer)) return body;
  return body.trim() ? `${body.trimEnd()}\n\n---\n${footer}` : footer;
}
