/*
 * Renders the indexing settings as a single switch, tied to its setting by the name
 * `indexNewFolders`; the page itself holds no state.
 */
import { SettingsPageHeader, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { SwitchSetting } from "../settingRows.tsx";

export const IndexingPage = () => (
  <>
    <SettingsPageHeader title="Indexing" />
    <SettingsSection title="Codebase">
      <SwitchSetting
        name="indexNewFolders"
        label="Index New Folders"
        description="Automatically index folders added to the workspace (up to 20,000 files)."
      />
    </SettingsSection>
  </>
);
