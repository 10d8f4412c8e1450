/*
 * Builds the general page: account, editor import, saving, notifications, privacy and signing out.
 * App settings and editor settings are separate stores, and the saving section is the one here
 * that uses the latter. Rows that depend on the desktop shell appear only when its bridge exists.
 * Rows that depend on another setting stay visible but are disabled.
 */
import { Button } from "../../app/controls/Button.tsx";
import {
  SettingsChoiceRow,
  SettingsPageHeader,
  SettingsRow,
  SettingsSection,
  SettingsToggleRow,
} from "../../app/controls/SettingsRows.tsx";
import { useStored } from "../../app/useStored.ts";
import { buildSettings } from "../../lib/buildSettings.ts";
import { isMac } from "../../lib/keyNames.ts";
import { getAccount, maskedEmail } from "../../services/account.ts";
import { webAppBase } from "../../services/controlPlane/index.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import {
  PRIVACY_MODE_DESCRIPTIONS,
  type PrivacyMode,
  privacyFlags,
  updateSettings,
} from "../../services/settings/appSettings.ts";
import {
  loadEditorSettings,
  onEditorSettingsChange,
  updateEditorSettings,
} from "../../services/settings/editorSettings.ts";
import { EditorImportSection } from "../editorImport/EditorImportSection.tsx";
import { SwitchSetting, useSettings } from "../settingRows.tsx";
import type { SettingsPageProps } from "../settingsPages.ts";

/**
 * The options are offered in this order. The values are typed as `PrivacyMode`, so one that isn't
 * a mode fails the type check.
 */
const PRIVACY_MODES: { value: PrivacyMode; label: string }[] = [
  { value: "standard", label: "Standard" },
  { value: "privacy", label: "Privacy Mode" },
  { value: "ghost", label: "Ghost Mode" },
];

export function GeneralPage({ onSignOut }: SettingsPageProps) {
  // `systemNotifications` is read to disable the warning and sound switches, which refine those
  // notifications. The menu bar icon doesn't depend on it.
  const { hideEmail, systemNotifications } = useSettings();
  // A plain read during render, not a subscription: a changed account shows at the next render.
  const email = getAccount()?.email;
  // Masks only when there is an email to mask. A missing or empty one passes through and gives way
  // to the general description in the account row.
  const shownEmail = email && hideEmail ? maskedEmail(email) : email;
  return (
    <>
      <SettingsPageHeader title="General" />
      <SettingsSection>
        <SettingsRow label="Account" description={shownEmail || "Manage your Tarnwick account"}>
          <Button icon="external-link" onClick={() => void openExternalUrl(`${webAppBase()}/dashboard`)}>
            Open
          </Button>
        </SettingsRow>
      </SettingsSection>
      <EditorImportSection />
      <SavingSection />
      {getDesktopBridge() && (
        <SettingsSection title="Notifications">
          <SwitchSetting
            name="systemNotifications"
            label="System Notifications"
            description="Show OS notifications when an agent finishes or needs input."
          />
          <SwitchSetting
            name="warningNotifications"
            label="Warning Notifications"
            description="Also when a running agent hasn't done anything to be seen for five minutes."
            disabled={!systemNotifications}
          />
          <SwitchSetting
            name="completionSound"
            label="Completion Sound"
            description="Play a sound with the notification when an agent finishes a task."
            disabled={!systemNotifications}
          />
          <SwitchSetting
            name="menuBarIcon"
            label="Menu Bar Icon"
            description="Show the Tarnwick icon in the system's menu bar or tray."
          />
        </SettingsSection>
      )}
      <PrivacySection />
      <SettingsSection>
        <SettingsRow label="Sign Out" description="Your sessions and settings stay on this computer.">
          <Button variant="danger" icon="log-out" onClick={onSignOut}>
            Log Out
          </Button>
        </SettingsRow>
      </SettingsSection>
    </>
  );
}

function SavingSection() {
  // Saving is stored as a mode, but shown as a switch: every mode except "off" counts as on.
  // Switching on writes "afterDelay", so a different mode that was stored before isn't brought
  // back by switching off and on.
  const { autoSave, formatOnSave } = useStored(onEditorSettingsChange, loadEditorSettings);
  return (
    <SettingsSection title="Code Editor">
      <SettingsToggleRow
        label="Save Automatically"
        description="Write what you type to the file as soon as you pause."
        checked={autoSave !== "off"}
        onChange={(on) => updateEditorSettings({ autoSave: on ? "afterDelay" : "off" })}
      />
      <SettingsToggleRow
        label="Format on Save"
        description={`${isMac() ? "⌘" : "Ctrl+"}S formats the whole file, in the style of its project where that has one.`}
        checked={formatOnSave}
        onChange={(on) => updateEditorSettings({ formatOnSave: on })}
      />
    </SettingsSection>
  );
}

/**
 * Ends the Remote Control description with where to go on the phone. With an account server set in
 * the build, it is that address followed by "/phone"; if it is empty or unset, the text says that
 * a team's server is needed.
 */
function phoneAddress(): string {
  const { accountServer } = buildSettings;
  return accountServer
    ? `On the phone, open ${accountServer}/phone.`
    : "It takes a team's server that the phone can reach: your account is on this computer only.";
}

function PrivacySection() {
  // The mode governs the other rows. Sharing training data can be switched only in "standard", so
  // both "privacy" and "ghost" disable it. Keeping awake needs Remote Control on and a mode other
  // than "ghost".
  const { privacyMode, remoteControl } = useSettings();
  // Ghost Mode overrides how Remote Control is shown: with `remoteControl` true and the mode
  // "ghost", the toggle is unchecked and disabled. This row doesn't write the stored value then,
  // so the display must keep testing both.
  const isGhost = privacyMode === "ghost";
  // Choosing a mode writes it together with the flags that follow from it in one update, so
  // readers of the settings don't meet a new mode with the old flags. The tip on the description
  // lists the texts of all modes, while the description shows the current one. Remote Control and
  // keeping awake need the desktop bridge and are left out without it.
  return (
    <SettingsSection title="Privacy">
      <SettingsChoiceRow
        label="Privacy Mode"
        description={
          <span data-tip={Object.values(PRIVACY_MODE_DESCRIPTIONS).join("\n\n")}>
            {PRIVACY_MODE_DESCRIPTIONS[privacyMode]}
          </span>
        }
        value={privacyMode}
        options={PRIVACY_MODES}
        onChange={(mode) => updateSettings({ privacyMode: mode, ...privacyFlags(mode) })}
      />
      <SwitchSetting
        name="contributeTrainingData"
        label="Improve Autocomplete"
        description="Share the code around accepted and rejected autocomplete suggestions so the Tab model can be trained on it. Off unless you turn it on, and ignored entirely in Privacy or Ghost Mode."
        disabled={privacyMode !== "standard"}
      />
      {getDesktopBridge() && (
        <>
          <SettingsToggleRow
            label="Remote Control"
            description={
              isGhost
                ? "Not available in Ghost Mode: your phone would need this computer's transcripts."
                : `Watch and message this computer's agents from the Tarnwick app on your phone. Only your phone, after you approve it here, can connect. Transcripts pass through Tarnwick while it's on. ${phoneAddress()}`
            }
            checked={remoteControl && !isGhost}
            disabled={isGhost}
            onChange={(on) => updateSettings({ remoteControl: on })}
          />
          <SwitchSetting
            name="keepAwake"
            label="Keep this computer awake"
            description="While Remote Control is on, stop the computer sleeping so agents keep running and your phone can reach them."
            disabled={!remoteControl || isGhost}
          />
        </>
      )}
    </SettingsSection>
  );
}
