/*
 * Connects the user's GitHub account to the cloud runs, or disconnects it. Once the account has
 * been read, its login decides the view: with one, the connection and a way to end it; without
 * one, an offer to connect. The offer uses the token this app already has if that is for the same
 * host, and otherwise a form for typing one. Both directions go through the same helper, which
 * reads the account again afterwards.
 */
import { useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import {
  connectCloudGitHubAccount,
  disconnectCloudGitHubAccount,
  getCloudGitHubAccount,
} from "../../services/controlPlane/environments.ts";
import { getGitHubHost, getGitHubLogin, getGitHubToken } from "../../services/github/index.ts";
import { type CloudSectionProps, useAttempt } from "./sections.ts";

/** The user's own access to GitHub leaves this computer only when they say so here. */
export function GitHubAccount({ onError }: CloudSectionProps) {
  // Read without a reporter: onError hears of failed attempts to connect or disconnect, while an
  // account that cannot be read leaves the section hidden.
  const { data: account, reload } = useCloudQuery(["github-account"], getCloudGitHubAccount, {
    refreshEvery: false,
  });
  const { running, attempt } = useAttempt<"connect">(onError);
  // Stays null until a token for the same host is found, and as long as it is null the form is
  // shown.
  const [known, setKnown] = useState<string | null>(null);
  const [typed, setTyped] = useState("");
  const host = account?.host;
  useEffect(() => {
    // A token belongs to the host that issued it.
    if (host === getGitHubHost()) void getGitHubToken().then(setKnown);
  }, [host]);
  // Has to come after the hooks, since React needs them to run in the same order on each render.
  if (!account) return null;

  // The steps run in order, and a failing change skips the rest, so a typed token stays in its
  // field for another try. After a success it is cleared from the state before the account is read
  // again.
  const run = (change: () => Promise<unknown>) =>
    attempt("connect", async () => {
      await change();
      setTyped("");
      await reload();
    });
  const connect = (token: string) => run(() => connectCloudGitHubAccount(token));
  if (account.login) {
    return (
      <SettingsSection title="Your GitHub account">
        <SettingsRow
          label={account.login}
          description={
            account.problem ??
            "Your cloud runs and automations clone, push and open pull requests with your access."
          }
        >
          <Button busy={running !== null} onClick={() => void run(disconnectCloudGitHubAccount)}>
            Disconnect
          </Button>
        </SettingsRow>
      </SettingsSection>
    );
  }
  return (
    <SettingsSection title="Your GitHub account">
      <SettingsRow
        stacked={!known}
        label={`Let your cloud runs work as you on ${account.host}`}
        description="They then clone, push and open pull requests with your access. It is stored encrypted where the runs are, and serves nobody else's."
      >
        {known ? (
          <Button busy={running !== null} onClick={() => void connect(known)}>
            {`Use ${getGitHubLogin() || "my connection"}`}
          </Button>
        ) : (
          <form
            className="set-line"
            onSubmit={(event) => {
              // Without this the browser would submit the form itself and load the page anew.
              event.preventDefault();
              void connect(typed);
            }}
          >
            <TextField
              type="password"
              autoComplete="new-password"
              aria-label="Personal access token"
              placeholder="Personal access token"
              value={typed}
              onChange={({ target }) => setTyped(target.value)}
            />
            <Button type="submit" busy={running !== null} disabled={!typed.trim()}>
              Connect
            </Button>
          </form>
        )}
      </SettingsRow>
    </SettingsSection>
  );
}
