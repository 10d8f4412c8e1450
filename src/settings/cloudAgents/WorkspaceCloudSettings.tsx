/*
 * Edits the cloud settings that hold for the whole workspace. The query supplies the record, and
 * useSavedRecord gives back the record to show, a function to change it and the last error. Each
 * field passes only what it changes, which is merged into the record, so one control does not
 * overwrite the other's setting. Errors go to onError from an effect.
 */
import { useEffect } from "react";
import { CheckField } from "../../app/controls/CheckField.tsx";
import { SavedField } from "../../app/controls/SavedField.tsx";
import { SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { useLatest } from "../../app/popup/dismiss.ts";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { useSavedRecord } from "../../app/useSavedRecord.ts";
import type { OrgCloudSettings } from "../../lib/org/records.ts";
import { getOrgCloudSettings, saveOrgCloudSettings } from "../../services/cloudRuns/index.ts";
import type { CloudSectionProps } from "./sections.ts";

/** Only for those who may see them. */
export function WorkspaceCloudSettings({ onError }: CloudSectionProps) {
  const query = useCloudQuery(["cloud-settings"], getOrgCloudSettings);
  const {
    record: settings,
    error,
    change,
  } = useSavedRecord(
    "cloud settings of the workspace",
    query,
    async (now, read) => now && read && saveOrgCloudSettings(now, read),
  );
  // Read through a ref, so a new onError from the parent does not report the same error twice.
  const report = useLatest(onError);
  useEffect(() => {
    if (error) report.current(`Error: ${error}`);
  }, [error, report]);
  if (!settings) return null;
  // The first function makes the new record, the second the one the edit began from. Changing the
  // limit from 25 to 40 passes 40 and 25; the checkbox passes no beginning, so there the record is
  // taken as it stands.
  const save = (fields: Partial<OrgCloudSettings>, began?: Partial<OrgCloudSettings>) =>
    change(
      (now) => now && { ...now, ...fields },
      (now) => now && { ...now, ...began },
    );
  const limit = settings.cloud_spend_limit_usd ?? null;
  // An empty field means no limit and becomes null. The text "0" is not empty, so it becomes a
  // limit of 0.
  const readLimit = (text: string) => ({ cloud_spend_limit_usd: text ? Number(text) : null });
  return (
    <SettingsSection title="Workspace">
      <SettingsRow label="Monthly cloud limit ($)">
        <SavedField
          of="monthly cloud limit"
          className="set-short"
          aria-label="Monthly cloud limit ($)"
          placeholder="no limit"
          type="number"
          min={0}
          step="any"
          value={limit === null ? "" : String(limit)}
          onSave={(text, read) => save(readLimit(text), readLimit(read))}
        />
      </SettingsRow>
      <SettingsRow
        label={
          <CheckField checked={settings.team_follow_ups} onChange={(on) => save({ team_follow_ups: on })}>
            Let anyone in the workspace send follow-ups to a teammate's run
          </CheckField>
        }
      />
    </SettingsSection>
  );
}
