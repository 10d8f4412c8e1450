/*
 * Manages MCP servers from the prompt. With no action it opens Connect; otherwise it checks the
 * action, reads the configured names for the workspace and passes one of them to the listing, the
 * switch or the sign-in. Errors thrown by the switch and the sign-in become notices that name the
 * server, while those from reading the configuration pass on to the caller.
 */
import { switchMcpServer } from "../../../app/mcp/consent.tsx";
import { messageOf } from "../../../lib/messageOf.ts";
import { listMcpServers, loadMergedMcpConfig, startMcpAuthorization } from "../../../services/mcp/index.ts";
import { openExternalUrl } from "../../../services/openExternal.ts";
import { getWorkspaceRoot } from "../../../services/workspace/root.ts";
import { HANDLED, info, notice, type SlashCommand, type SlashCommandResult } from "../types.ts";

const ACTIONS = "[list|enable <name>|disable <name>|login <name>]";
/**
 * The configured names lead and the running servers only fill in their state, so a server that
 * isn't in the configuration doesn't show up.
 */
async function listServers(names: string[], root: string): Promise<SlashCommandResult> {
  if (names.length === 0) return notice("No MCP servers configured. Add one from Connect → MCP.");
  const running = await listMcpServers(root);
  const lines = names.map((name) => {
    const server = running.find((other) => other.name === name);
    // Pads the state to nine characters so that the names line up: "ready" gets four spaces,
    // "unknown" two.
    const line = (mark: string, state: string) => `${mark} ${state.padEnd(9)} ${name}`;
    if (!server) return line("?", "unknown");
    if (server.state === "ready") return `${line("●", "ready")}  (${server.tool_count} tools)`;
    // "needs_auth" has ten characters and would break the column; "sign in" fits.
    return line("○", server.state === "needs_auth" ? "sign in" : server.state);
  });
  return info("MCP servers", lines.join("\n"));
}

const unknownServer = (name: string) => notice(`No MCP server named "${name}". Try /mcp list.`);

async function switchServer(on: boolean, server: string, root: string): Promise<SlashCommandResult> {
  try {
    // A falsy answer is no error: the switch wasn't made, and the notice says so.
    if (!(await switchMcpServer(server, on, root))) return notice(`MCP server "${server}" stays off.`);
    return notice(`MCP server "${server}" ${on ? "enabled" : "disabled"}.`);
  } catch (error) {
    return notice(`Could not ${on ? "enable" : "disable"} "${server}": ${messageOf(error)}`);
  }
}

async function signIn(server: string, root: string): Promise<SlashCommandResult> {
  try {
    // The inner call has to give the address first, so when it fails no page is opened.
    await openExternalUrl(await startMcpAuthorization(server, root));
    return notice(`Opened the sign-in page for "${server}". It will connect once you approve.`);
  } catch (error) {
    return notice(`Could not start sign-in for "${server}": ${messageOf(error)}`);
  }
}

export const mcpCommand: SlashCommand = {
  name: "mcp",
  group: "Configure",
  argHint: ACTIONS,
  summary: "Manage MCP servers",
  async run({ args, openMarketplace }) {
    // Blank input splits into one empty string, so the action is empty and Connect opens.
    const [first = "", ...rest] = args.trim().split(/\s+/);
    const action = first.toLowerCase();
    if (!action) {
      openMarketplace({ kind: "mcp" });
      return HANDLED;
    }
    if (!["list", "enable", "disable", "login", "signin"].includes(action))
      return notice(`Usage: /mcp ${ACTIONS}`);

    const root = getWorkspaceRoot();
    const names = Object.keys((await loadMergedMcpConfig(root)).mcpServers);
    if (action === "list") return listServers(names, root);
    // Puts a name with spaces together again; several spaces in a row come out as one.
    const typed = rest.join(" ");
    const isSwitch = action === "enable" || action === "disable";
    if (isSwitch && !typed) return notice(`Usage: /mcp ${action} <server>`);
    // Case is ignored in what was typed, but the configured spelling is what goes on to the calls
    // below.
    const server = names.find((name) => name.toLowerCase() === typed.toLowerCase());
    if (!server) return unknownServer(typed);
    // Listing has returned above, so what isn't a switch here is "login" or "signin", which do the
    // same.
    return isSwitch ? switchServer(action === "enable", server, root) : signIn(server, root);
  },
};
