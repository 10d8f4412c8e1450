/*
 * Lists the MCP servers, tells of a loading problem and offers the form for adding one once a root
 * is known. Rows and form get the same load callback, so a change made in either refreshes the one
 * list held by useMcpServers.
 */
import { useState } from "react";
import { SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { AddServerForm } from "../../app/mcp/AddServerForm.tsx";
import { useMcpServers } from "../../app/mcp/useMcpServers.ts";
import { McpServerRow } from "./McpServerRow.tsx";

export function McpServersSection() {
  // servers can be missing, so the empty notice checks for a length of exactly 0 and doesn't show
  // before a list exists.
  const { root, servers, problem, load } = useMcpServers();
  // Name of the server whose tools are listed, or "" for none; a single name means that opening
  // one closes another.
  const [openTools, setOpenTools] = useState("");
  return (
    <SettingsSection
      title="MCP Servers"
      text="Merged from .tarnwick/mcp.json, .cursor/mcp.json, and user-level configs."
    >
      {servers?.length === 0 && (
        <SettingsRow
          label="No MCP servers configured"
          description="They give agents tools beyond the workspace, such as an issue tracker or a database."
        />
      )}
      {problem && <SettingsRow label="Something is wrong" description={problem} />}
      {servers?.map((server) => (
        <McpServerRow
          key={server.name}
          root={root}
          server={server}
          isOpen={openTools === server.name}
          onToggle={() => setOpenTools(openTools === server.name ? "" : server.name)}
          onChanged={load}
        />
      ))}
      {root && <AddServerForm root={root} onAdded={load} />}
    </SettingsSection>
  );
}
