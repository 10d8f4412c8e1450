import { SettingsPageHeader, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { McpAllowlistSection } from "../mcp/McpAllowlistSection.tsx";
import { McpServersSection } from "../mcp/McpServersSection.tsx";
import { ChoiceSetting, SwitchSetting } from "../settingRows.tsx";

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
          description="Agents that start ask you to sign in to MCP servers that want it, and wait."
        />
      </SettingsSection>
      <SettingsSection title="Browser">
        <ChoiceSetting
          name="browserAutomation"
          label="Browser Automation"
          description="Where the pages that agents open appear. Off takes the tool away from them."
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
