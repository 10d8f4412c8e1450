/*
 * Turns a server's status into a small badge, whose label also serves as its tip, since the text
 * may be cut short.
 */
import type { McpServerState, McpServerStatus } from "../../lib/orchestratorApi.ts";
import { mcpServerStateLabel } from "../../services/mcp/index.ts";
import "./serverState.css";

/**
 * As a Record over McpServerState, this fails to compile when a state has no tone.
 */
const TONES: Record<McpServerState, string> = {
  ready: "ok",
  connecting: "busy",
  needs_auth: "warning",
  missing_secret: "warning",
  failed: "bad",
  disabled: "off",
};

export const ServerState = ({ status }: { status: McpServerStatus }) => (
  <span className={`server-state is-${TONES[status.state]}`} data-tip={mcpServerStateLabel(status)}>
    <span>{mcpServerStateLabel(status)}</span>
  </span>
);
