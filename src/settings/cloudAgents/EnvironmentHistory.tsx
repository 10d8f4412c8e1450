/*
 * Lists the versions of one environment and offers a way back to each except the current one. The
 * version is part of the query key, so when a rollback succeeds and onChanged leads to a record
 * with another version, the list is asked for again.
 */
import { Button } from "../../app/controls/Button.tsx";
import type { CloudEnvironment } from "../../lib/cloudRuns/records.ts";
import { listEnvironmentVersions, rollbackEnvironment } from "../../services/controlPlane/environments.ts";
import { EditorSection } from "./EditorSection.tsx";
import { type EnvironmentSectionProps, useAttempt, useReportedQuery } from "./sections.ts";

export function EnvironmentHistory({
  env,
  onChanged,
  onError,
}: EnvironmentSectionProps & { env: CloudEnvironment }) {
  const { data: versions = [] } = useReportedQuery(
    onError,
    ["environment-versions", env.id, env.version],
    (signal) => listEnvironmentVersions(env.id, signal),
    { keepsAnswer: true },
  );
  const { running, attempt } = useAttempt<"rollback">(onError);
  // Covers the time before the first answer as well as an empty one, so no bare heading appears.
  if (versions.length === 0) return null;
  const rollBack = async (version: number) => {
    // Only a rollback that went through makes the environment worth reading again.
    if (await attempt("rollback", () => rollbackEnvironment(env.id, version))) await onChanged();
  };
  return (
    <EditorSection title="History">
      <ul className="cloud-lines">
        {versions.map(({ version, note }) => (
          <li key={version}>
            <span>
              <strong>v{version}</strong> {note || "—"}
            </span>
            {version !== env.version && (
              <Button disabled={running !== null} onClick={() => void rollBack(version)}>
                Roll back to this
              </Button>
            )}
          </li>
        ))}
      </ul>
    </EditorSection>
  );
}
