/*
 * Puts together the settings for the tools agents use: the sections for MCP servers and their
 * allowlist, then rows for sign-in and the browser. The page holds no state. The two MCP sections
 * take no props from it, and each row names the setting that it reads and writes.
 */
import { SettingsPageHeader, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { McpAllowlistSection } from "../mcp/McpAllowlistSection.tsx";
import { McpServersSection } from "../mcp/McpServersSection.tsx";
import { ChoiceSetting, SwitchSetting } from "../settingRows.tsx";

/**
 * A row's `name` is checked against the settings type, so a switch takes a boolean setting and a
 * choice a string one. The `value` of an option is what gets stored; the label can change freely.
 */
export function ToolsPage() {
  return (
    <>
      <SettingsPageHeader title="Tools & MCPs" />
      <McpServersSection />
      <McpAllowlistSection />
      <SettingsSection title="Authentication">
        <SwitchSetting
          name="waitForMcpAuth"
          label="Wait for MCP Authentication"
          description="Block tool calls until MCP servers finish authenticating: an agent that starts asks you to sign in, and waits."
        />
      </SettingsSection>
      <SettingsSection title="Browser">
        <ChoiceSetting
          name="browserAutomation"
          label="Browser Automation"
          description="Where agent browser actions run. Off takes the tool away from agents."
          options={[
            { value: "browser-tab", label: "Browser Tab" },
            { value: "system-browser", label: "System Browser" },
            { value: "off", label: "Off" },
          ]}
        />
        <SwitchSetting
          name="showLocalhostLinks"
          label="Show Localhost Links in Browser"
          description="Open localhost URLs in the built-in browser."
        />
        <SwitchSetting
          name="openWebLinksInBrowser"
          label="Open Web Links in Browser"
          description="Open external links in the built-in browser instead of the OS."
        />
      </SettingsSection>
    </>
  );
}
