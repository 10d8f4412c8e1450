/** What the user sees before something from outside may run or be called. */
import { mcpLaunchText, mcpSecretNames } from "../../lib/mcp/launch.ts";
import {
  getMcpTransport,
  listMcpServers,
  loadMergedMcpConfig,
  MCP_CONFIG_PATHS,
  type McpServerDef,
  orgVerdictOf,
  removeMcpServer,
  setMcpServerEnabled,
  signOutMcpServer,
} from "../../services/mcp/index.ts";
import { getHost } from "../../services/orchestrator/baseUrl.ts";
import { AgreedText } from "../controls/AgreedText.tsx";
import { confirmAction } from "../notices/notices.ts";
import "./consent.css";

/**
 * The body of the question asked before a server starts. A stdio server is introduced as a command
 * with the user's rights, and the host is named if there is one; any other transport is introduced
 * as an address. Secrets are listed by name.
 */
function LaunchSummary({ def }: { def: McpServerDef }) {
  const secrets = mcpSecretNames(def);
  return (
    <>
      <p>
        {getMcpTransport(def) === "stdio"
          ? `It runs this on ${getHost() || "your computer"}, with your rights:`
          : "It connects to this address:"}
      </p>
      <AgreedText className="consent-code" text={mcpLaunchText(def)} />
      {secrets.length > 0 && (
        <p>
          <strong>It gets these secrets from your keychain: {secrets.join(", ")}.</strong>
        </p>
      )}
      <p>It will be able to provide tools to your agent. Each tool call is confirmed separately.</p>
    </>
  );
}

export const confirmServer = (title: string, def: McpServerDef, confirmLabel: string): Promise<boolean> =>
  confirmAction({ title, message: <LaunchSummary def={def} />, confirmLabel });

/**
 * Unlike confirmServer, this shows a bare command with the reason for it, and its button says
 * Install.
 */
export const confirmCommand = (title: string, occasion: string, command: string): Promise<boolean> =>
  confirmAction({
    title,
    message: (
      <>
        <p>{occasion}</p>
        <AgreedText className="consent-code" text={command} />
      </>
    ),
    confirmLabel: "Install",
  });

/** Answers false for a no. */
export async function removeServer(name: string, root: string): Promise<boolean> {
  const isSure = await confirmAction({
    title: `Remove “${name}”?`,
    message: `Its definition is deleted from ${MCP_CONFIG_PATHS.project}.`,
    confirmLabel: "Remove",
    danger: true,
  });
  if (!isSure) return false;
  // Whoever adds it again begins anew. One that runs here was never signed in to.
  await signOutMcpServer(name, root).catch(() => {});
  // Follows the sign-out, whose failure is swallowed and so can't keep a server from being
  // removed. A failure here does reach the caller.
  await removeMcpServer(name, root);
  return true;
}

/** Wherever a server is switched: one that came with the folder is shown first. Answers false for a no. */
export async function switchMcpServer(name: string, on: boolean, root: string): Promise<boolean> {
  // Concerns switching on only: a server that the organization blocks can still be switched off.
  if (on && orgVerdictOf(name) === "blocked") {
    throw new Error(`Your organization doesn't allow the MCP server “${name}”. Ask who manages its policy.`);
  }
  if (on) {
    // Definition and status are read afresh and side by side. If either read fails, the error goes
    // to the caller and nothing is switched on.
    const [{ mcpServers }, statuses] = await Promise.all([loadMergedMcpConfig(root), listMcpServers(root)]);
    const def = mcpServers[name];
    if (def && statuses.find((status) => status.name === name)?.needs_consent) {
      if (!(await confirmServer(`Start the MCP server “${name}”?`, def, "Start"))) return false;
      // Passes along the definition that was shown, not one read again: the yes was given to that
      // text, and the file may have changed while the question was open.
      await setMcpServerEnabled(name, true, root, def);
      return true;
    }
  }
  // For switching off, and for switching on where no question is due. No definition goes along, as
  // none was agreed to here.
  await setMcpServerEnabled(name, on, root);
  return true;
}
