/*
 * Shows which GitHub App installations are linked to the workspace, and links or unlinks them.
 * Installing happens in the browser, outside this window, so the status is read again whenever the
 * window gets the focus. Someone who already installed the app can enter the installation's number
 * instead. Linking and unlinking both reload the status when they are done, and the rows are drawn
 * from that answer alone.
 */
import { useEffect } from "react";
import { askText } from "../../app/controls/askText.ts";
import { Button } from "../../app/controls/Button.tsx";
import { SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { useLatest } from "../../app/popup/dismiss.ts";
import type { GitHubAppInstallation } from "../../lib/cloudRuns/environments.ts";
import {
  getGitHubAppStatus,
  linkGitHubInstallation,
  unlinkGitHubInstallation,
} from "../../services/controlPlane/environments.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import { type CloudSectionProps, useAttempt, useReportedQuery } from "./sections.ts";

const QUESTION = "Installation ID (the number at the end of the GitHub install URL)";

/** Which repositories the workspace's runs reach through the GitHub App. */
export function GitHubAppAccess({ onError }: CloudSectionProps) {
  const { data: status, reload } = useReportedQuery(onError, ["github-app"], getGitHubAppStatus, {
    refreshEvery: false,
  });
  const { running, attempt } = useAttempt<"link" | "unlink">(onError);
  // Lets the listener below be added once and still call the reload of the latest render.
  const latest = useLatest(reload);
  useEffect(() => {
    // What was installed in the browser meanwhile shows when the user comes back.
    const onFocus = () => void latest.current();
    window.addEventListener("focus", onFocus);
    // The same function object must be passed as when adding, or the listener would outlive the
    // section.
    return () => window.removeEventListener("focus", onFocus);
  }, [latest]);
  // Hidden until the status has arrived and says that the app is set up on the service. The hooks
  // above run in either case.
  if (!status?.configured) return null;

  const link = () =>
    attempt("link", async () => {
      const id = Number(await askText(QUESTION));
      // Turns away whatever cannot be an id: null and an empty text become 0, and "12ab" becomes
      // NaN. Returning here ends the attempt quietly, with no request and no error.
      if (!Number.isFinite(id) || id <= 0) return;
      await linkGitHubInstallation(id);
      await reload();
    });
  // Takes the installation's id, not its account name, which may be absent.
  const unlink = (id: number) =>
    attempt("unlink", async () => {
      await unlinkGitHubInstallation(id);
      await reload();
    });
  return (
    <SettingsSection title="Repository access">
      {status.installations.length === 0 && (
        <SettingsRow label="No repositories connected yet. Runs fall back to whatever credential the environment carries, which reaches more than it needs to." />
      )}
      {status.installations.map((installation) => {
        // Without an account name the id stands in for it, so 4211 is shown as "4211" and the
        // button still has a name to read out.
        const { installation_id: id, account_login: name = String(id) } = installation;
        return (
          <SettingsRow key={id} label={name} description={reachOf(installation)}>
            <Button
              aria-label={`Disconnect ${name}`}
              disabled={running !== null}
              onClick={() => void unlink(id)}
            >
              Disconnect
            </Button>
          </SettingsRow>
        );
      })}
      <SettingsRow label="On GitHub, you choose the repositories that runs may reach.">
        <div className="cloud-actions">
          <Button variant="primary" onClick={() => void openExternalUrl(status.install_url)}>
            Connect repositories
          </Button>
          <Button disabled={running !== null} onClick={() => void link()}>
            {running === "link" ? "Linking…" : "I already installed it"}
          </Button>
        </div>
      </SettingsRow>
    </SettingsSection>
  );
}

/**
 * Suspension is looked at first, whatever the selection says. Otherwise "all" gives "all
 * repositories", and a selection of three gives "3 repositories".
 */
function reachOf({ suspended, repository_selection, repositories }: GitHubAppInstallation): string {
  if (suspended) return "suspended";
  return repository_selection === "all" ? "all repositories" : `${repositories.length} repositories`;
}
