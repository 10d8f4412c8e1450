import { useEffect, useState } from "react";
import { CheckField } from "../../app/controls/CheckField.tsx";
import { SavedField } from "../../app/controls/SavedField.tsx";
import { SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import type { OrgCloudSettings } from "../../lib/org/records.ts";
import { getOrgCloudSettings, saveOrgCloudSettings } from "../../services/cloudRuns/index.ts";
import { type CloudSectionProps, useAttempt } from "./sections.ts";

/** Only for those who may see them. */
export function WorkspaceCloudSettings({ onError }: CloudSectionProps) {
  const [settings, setSettings] = useState<OrgCloudSettings | null>(null);
  const { running, attempt } = useAttempt<"save">(onError);
  useEffect(() => {
    getOrgCloudSettings().then(setSettings, () => {});
  }, []);
  if (!settings) return null;
  const save = (change: Partial<OrgCloudSettings>) =>
    attempt("save", async () => setSettings(await saveOrgCloudSettings({ ...settings, ...change })));
  const limit = settings.cloud_spend_limit_usd ?? null;
  const saveLimit = (text: string) => {
    const amount = text.trim() ? Number(text) : null;
    if (amount === limit || (amount !== null && !Number.isFinite(amount))) return;
    void save({ cloud_spend_limit_usd: amount });
  };
  return (
    <SettingsSection title="Workspace">
      <SettingsRow label="Monthly cloud limit ($)">
        <SavedField
          className="set-short"
          aria-label="Monthly cloud limit ($)"
          placeholder="no limit"
          inputMode="decimal"
          disabled={running !== null}
          value={limit === null ? "" : String(limit)}
          onSave={saveLimit}
        />
      </SettingsRow>
      <SettingsRow
        label={
          <CheckField
            checked={settings.team_follow_ups}
            disabled={running !== null}
            onChange={(on) => void save({ team_follow_ups: on })}
          >
            Let anyone in the workspace send follow-ups to a teammate's run
          </CheckField>
        }
      />
    </SettingsSection>
  );
}
