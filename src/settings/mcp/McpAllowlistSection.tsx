/*
 * Lists the MCP allowlist entries, each with a button that revokes it. The entries come from the
 * store through useStored, so a removal isn't mirrored in local state here; the list is drawn
 * again when the store reports the change.
 */
import {
  listMcpAllowlist,
  onMcpAllowlistChanged,
  removeMcpAllowlistEntry,
} from "../../agents/permissions/mcpAllowlist.ts";
import { Button } from "../../app/controls/Button.tsx";
import { SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { McpLogo } from "../../app/icons/McpLogo.tsx";
import { useStored } from "../../app/useStored.ts";
import {
  getMcpBrand,
  getMcpToolTitle,
  humanizeToolName,
  parseMcpToolName,
} from "../../services/mcp/index.ts";

/** Tools that run without a question. A server's name stands for all of its tools. */
export function McpAllowlistSection() {
  const entries = useStored(onMcpAllowlistChanged, listMcpAllowlist);
  // With nothing allowed there is nothing to revoke, so the whole section goes, title included.
  if (entries.length === 0) return null;
  return (
    <SettingsSection
      title="Allowlisted MCP Tools"
      text="These run without asking. A bare server name covers every tool that server exposes."
    >
      {entries.map((entry) => {
        // An entry that doesn't parse as a tool name is taken for a bare server name: the entry
        // itself then picks the logo, and the description speaks of every tool.
        const tool = parseMcpToolName(entry);
        const server = tool?.server ?? entry;
        return (
          <SettingsRow
            key={entry}
            label={
              <span className="mcp-name">
                <McpLogo id={server} size={22} />
                <code>{entry}</code>
              </span>
            }
            description={
              tool
                ? `${getMcpBrand(server).label} · ${getMcpToolTitle(entry) ?? humanizeToolName(tool.tool)}`
                : "Every tool on this server"
            }
          >
            <Button aria-label={`Revoke ${entry}`} onClick={() => removeMcpAllowlistEntry(entry)}>
              Revoke
            </Button>
          </SettingsRow>
        );
      })}
    </SettingsSection>
  );
}
