/*
 * Leads from the settings to the marketplace, either directly or through a text the user enters.
 * The text is held here until the form is submitted; then it is opened as a link or handed to
 * `onBrowseMarketplace`, which the settings pass in. Nothing is installed by the page itself.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { SettingsPageHeader, SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { openExternalUrl } from "../../services/openExternal.ts";
import type { SettingsPageProps } from "../settingsPages.ts";

/** The way into Connect. */
export function PluginsPage({ onBrowseMarketplace }: SettingsPageProps) {
  const [text, setText] = useState("");
  // Text that starts with "http" goes to openExternalUrl as typed. Anything else is trimmed and
  // passed on, so "  github " arrives as "github".
  const open = () =>
    text.startsWith("http") ? void openExternalUrl(text) : onBrowseMarketplace(text.trim());
  return (
    <>
      <SettingsPageHeader title="Plugins" />
      <SettingsSection>
        <SettingsRow
          label="Connect"
          description="Browse and install MCP servers, skills, rules and integrations. What is installed is listed there too."
        >
          <Button onClick={() => onBrowseMarketplace()}>Browse Connect</Button>
        </SettingsRow>
        <SettingsRow stacked label="Install from link">
          <form
            className="set-line"
            onSubmit={(event) => {
              // Keeps the browser from submitting the form itself, which would load a new page.
              // Enter and the Open button both end up here.
              event.preventDefault();
              open();
            }}
          >
            <TextField
              aria-label="Install from link"
              placeholder="Search or paste a Connect link"
              value={text}
              onChange={(event) => setText(event.target.value)}
            />
            <Button type="submit" disabled={!text.trim()}>
              Open
            </Button>
          </form>
        </SettingsRow>
      </SettingsSection>
    </>
  );
}
