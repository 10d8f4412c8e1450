/*
 * Shows the cloud environments to whoever has a cloud token, and a prompt to sign in to everyone
 * else. The token is checked while rendering, and the panel that queries the environments is
 * mounted only when there is one, so nothing is requested without it. The panel gathers loading
 * errors and those reported by the list in a single message.
 */
import { useEffect, useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { SettingsPageHeader, SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { hasCloudToken } from "../../services/cloudRuns/index.ts";
import { listEnvironments } from "../../services/controlPlane/environments.ts";
import { EnvironmentList } from "./EnvironmentList.tsx";
import "./cloudAgents.css";

export const CloudAgentsPage = () => (
  <>
    <SettingsPageHeader
      title="Cloud Agents"
      text="Prepare the machines cloud runs execute on, choose which repositories they may reach, and cap what they can spend."
    />
    {hasCloudToken() ? (
      <CloudEnvironmentsPanel />
    ) : (
      <SettingsSection>
        <SettingsRow
          label="Sign in to set up cloud runs."
          description="A cloud run clones your repositories into an isolated sandbox, installs the environment you configured, makes the change, and opens a pull request."
        />
      </SettingsSection>
    )}
  </>
);

function CloudEnvironmentsPanel() {
  const { data: environments, error, reload } = useCloudQuery(["environments"], listEnvironments);
  // A copy of the query's error, because that one can't be dismissed; the list writes its own
  // problems here too.
  const [problem, setProblem] = useState<string | null>(null);
  useEffect(() => {
    if (error) setProblem(error);
  }, [error]);
  return (
    <>
      {problem && (
        <div className="cloud-problem">
          <SuiteError text={problem} />
          <IconButton icon="x" label="Dismiss" onClick={() => setProblem(null)} />
        </div>
      )}
      {environments && (
        <EnvironmentList
          environments={environments}
          onChanged={() => {
            // A successful change makes the old message obsolete. The reload is returned so that
            // callers can wait for it.
            setProblem(null);
            return reload();
          }}
          onError={setProblem}
        />
      )}
    </>
  );
}
