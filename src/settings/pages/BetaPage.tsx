/*
 * Lets the user choose between stable and early updates, see the version and ask for an update
 * check. The choice exists twice: as the `updateAccess` setting, which the row shows, and as the
 * shell's update track. Opening the page copies the track into the setting; choosing an option
 * writes both.
 */
import { useEffect } from "react";
import { Button } from "../../app/controls/Button.tsx";
import {
  SettingsChoiceRow,
  SettingsPageHeader,
  SettingsRow,
  SettingsSection,
} from "../../app/controls/SettingsRows.tsx";
import { buildSettings } from "../../lib/buildSettings.ts";
import { type AppSettings, updateSettings } from "../../services/settings/appSettings.ts";
import { readUpdateTrack, requestUpdateCheck, setUpdateTrack } from "../../services/updates.ts";
import { useSettings } from "../settingRows.tsx";

export function BetaPage() {
  const { updateAccess } = useSettings();
  // The menu bar can change the shell's track too.
  useEffect(() => {
    // Runs once per mount, so the shell's track is taken over each time the page is opened.
    // Without an answer the setting stays as it is.
    void readUpdateTrack().then((track) => {
      // The names differ on the two sides: any track other than "early" becomes "default". Only
      // the setting is written, since the track is where the value came from.
      if (track) updateSettings({ updateAccess: track === "early" ? "early" : "default" });
    });
  }, []);
  return (
    <>
      <SettingsPageHeader title="Beta" />
      <SettingsSection>
        <SettingsChoiceRow<AppSettings["updateAccess"]>
          label="Update Access"
          description="By default, get notifications for stable updates. In Early Access, pre-release builds may be unstable for production work."
          value={updateAccess}
          options={[
            { value: "default", label: "Default" },
            { value: "early", label: "Early Access" },
          ]}
          onChange={(access) => {
            // The setting goes first so that the row shows the choice without waiting for the
            // shell.
            updateSettings({ updateAccess: access });
            // The reverse of the mapping above: "default" is sent as "stable".
            void setUpdateTrack(access === "early" ? "early" : "stable");
          }}
        />
        <SettingsRow label="Version" description={`Tarnwick ${buildSettings.version}`}>
          <Button onClick={() => void requestUpdateCheck()}>Check for Updates</Button>
        </SettingsRow>
      </SettingsSection>
    </>
  );
}
