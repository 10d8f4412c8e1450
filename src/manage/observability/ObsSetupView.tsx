/*
 * Shows the setup view: ingest keys, retention and the IT project for incidents. The settings
 * query belongs to the page and is handed down whole, so its error is shown here and SettingFields
 * saves through its act. There is no draft and no save button: each choice is sent at once, and
 * the fields show what the query holds.
 */
import { ChoiceField } from "../../app/controls/ChoiceField.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { type CloudQuery, useCloudQuery } from "../../app/useCloudQuery.ts";
import { formatByteSize } from "../../lib/format/size.ts";
import type { ObsSettings } from "../../lib/manage/alerts.ts";
import { listItProjects } from "../../services/controlPlane/manage.ts";
import { IngestKeys } from "./IngestKeys.tsx";
import { saveObsSettings } from "./setupClient.ts";

/**
 * The field's value is a string, so 7 is shown as "7" and goes back through Number before it is
 * saved.
 */
const RETENTION_DAYS = [1, 3, 7, 14, 30];

interface ObsSetupViewProps {
  settings: CloudQuery<ObsSettings>;
  onChange(): void;
}

export function ObsSetupView({ settings, onChange }: ObsSetupViewProps) {
  // Also covers the time before the first answer, when there are no settings to judge the user's
  // rights by.
  if (!settings.data) return <SuiteError text={settings.error} />;
  // Returning here keeps IngestKeys from mounting, so its key list isn't even requested for
  // somebody who can't configure.
  if (!settings.data.can_configure)
    return <p className="suite-hint">Managers and admins set up ingest keys and retention.</p>;
  return (
    <>
      <IngestKeys onChange={onChange} />
      <SuiteError text={settings.error} />
      <SettingFields settings={settings.data} act={settings.act} />
    </>
  );
}

interface SettingFieldsProps {
  settings: ObsSettings;
  act: CloudQuery<ObsSettings>["act"];
}

/**
 * The project field stays hidden while the projects load and when there are none. Its choice
 * "None" has an empty id, which is sent as clear_it_project instead of as an empty it_project_id.
 */
function SettingFields({ settings, act }: SettingFieldsProps) {
  const { data: projects = [] } = useCloudQuery(["it-projects"], listItProjects);
  return (
    <section className="suite-panel obs-settings">
      <ChoiceField
        label="Retention"
        value={String(settings.retention_days)}
        choices={RETENTION_DAYS.map((days) => [days, `${days} days`])}
        onChange={(days) => void act(() => saveObsSettings({ retention_days: Number(days) }))}
      />
      <p className="suite-hint">Older metrics, logs and traces are deleted hourly.</p>
      {settings.stored_bytes ? (
        <p className="suite-hint">
          Telemetry takes {formatByteSize(settings.stored_bytes)} of the server's disk. What is deleted makes
          room for new telemetry.
        </p>
      ) : null}
      {projects.length > 0 && (
        <ChoiceField
          label="IT project for incidents"
          value={settings.it_project_id ?? ""}
          choices={[["", "None"], ...projects.map(({ id, key, name }) => [id, `${key} — ${name}`] as const)]}
          onChange={(id) =>
            void act(() => saveObsSettings(id ? { it_project_id: id } : { clear_it_project: true }))
          }
        />
      )}
    </section>
  );
}
