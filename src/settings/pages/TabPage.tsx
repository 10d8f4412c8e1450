/*
 * Settings for the suggestions that appear while typing. The main switch shows the editor's
 * setting and writes both the editor's and the app's, while the rows below it are bound to the app
 * settings and are disabled as long as it is off. A request for the model catalog, made when the
 * page opens, can replace the main switch's description with a problem it reports.
 */
import { useEffect, useState } from "react";
import {
  SettingsPageHeader,
  SettingsRow,
  SettingsSection,
  SettingsToggleRow,
} from "../../app/controls/SettingsRows.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { useStored } from "../../app/useStored.ts";
import { isMac } from "../../lib/keyNames.ts";
import { fetchModels } from "../../services/controlPlane/models.ts";
import { updateSettings } from "../../services/settings/appSettings.ts";
import {
  loadEditorSettings,
  onEditorSettingsChange,
  updateEditorSettings,
} from "../../services/settings/editorSettings.ts";
import { SwitchSetting, useSettings } from "../settingRows.tsx";

export function TabPage() {
  // The editor follows its own setting, which an import from another editor may change.
  const isOn = useStored(onEditorSettingsChange, loadEditorSettings).inlineSuggest;
  const { tabIgnoredFiles } = useSettings();
  // Empty while no problem is known; `||` then picks the usual description.
  const [problem, setProblem] = useState("");
  // Asks once for each time the page is opened. A failed request is passed over, so offline the
  // row keeps its usual text and the switch still works.
  useEffect(() => {
    fetchModels().then(
      (catalog) => setProblem(catalog?.tab_problem ?? ""),
      () => {},
    );
  }, []);
  return (
    <>
      <SettingsPageHeader title="Tab" />
      <SettingsSection>
        <SettingsToggleRow
          label="Varo Tab"
          description={problem || "AI autocomplete suggestions as you type."}
          checked={isOn}
          onChange={(on) => {
            // Both stores are written together to keep them in step. The switch itself reads
            // `inlineSuggest`, so without the second write it would not move.
            updateSettings({ cursorTab: on });
            updateEditorSettings({ inlineSuggest: on });
          }}
        />
        <SwitchSetting
          name="partialAccepts"
          label="Partial Accepts"
          description={`Accept a suggestion word-by-word with ${isMac() ? "⌘" : "Ctrl"}+→.`}
          disabled={!isOn}
        />
        <SwitchSetting
          name="suggestionsWhileCommenting"
          label="Suggestions While Commenting"
          description="Offer completions inside comments."
          disabled={!isOn}
        />
        <SwitchSetting
          name="whitespaceSuggestions"
          label="Whitespace-Only Suggestions"
          description="Allow suggestions that only change indentation."
          disabled={!isOn}
        />
        <SwitchSetting
          name="tabImports"
          label="Imports"
          description="Auto-add imports needed by accepted suggestions, in TypeScript and JavaScript."
          disabled={!isOn}
        />
        <SettingsRow label="Ignored Files" description="Glob patterns where Tab is disabled.">
          <TextField
            className="set-medium is-code"
            aria-label="Ignored Files"
            placeholder="**/*.env, dist/**"
            value={tabIgnoredFiles}
            onChange={(event) => updateSettings({ tabIgnoredFiles: event.target.value })}
          />
        </SettingsRow>
      </SettingsSection>
    </>
  );
}
