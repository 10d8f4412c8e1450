/*
 * Renders one paragraph about the GitHub connection: the reason there is none, or else the
 * account, the way it is connected and the buttons that suit that way. It keeps no state; the
 * status comes in as a prop, and the buttons report through callbacks except for the one that
 * opens the installation page. The paragraph for a missing connection is exported on its own, so a
 * dialog can show it without the rest.
 */
import { Button } from "../../app/controls/Button.tsx";
import { buildSettings } from "../../lib/buildSettings.ts";
import { type GitHubAuthStatus, githubAppLinks, isPersonalGitHubToken } from "../../services/github/index.ts";
import { openExternalUrl } from "../../services/openExternal.ts";

interface AccountLineProps {
  status: GitHubAuthStatus;
  disabled: boolean;
  onUseApp(): void;
  onDisconnect(): void;
}

export function WhyNotConnected({ status: { ended, error } }: Pick<AccountLineProps, "status">) {
  // The reason names a button that only builds with a GitHub App have.
  const reason = buildSettings.githubOAuthClientId && error;
  // An empty `error` also ends up at this text, because the choice below is made with `||`.
  const plain = ended ? "Your GitHub sign-in has ended." : "Not connected to GitHub.";
  return <p className="clone-account">{reason || plain}</p>;
}

/** Whose repositories are shown. */
export function AccountLine({ status, disabled, onUseApp, onDisconnect }: AccountLineProps) {
  const { authed, login, viaApp } = status;
  if (!authed) return <WhyNotConnected status={status} />;
  // A personal token has `viaApp` set too. Without this distinction the line would name the app
  // and offer to manage its repositories.
  const isPersonal = viaApp && isPersonalGitHubToken();
  const links = githubAppLinks();
  const way = isPersonal ? "personal access token" : viaApp ? "Tarnwick App" : "gh CLI";
  return (
    <p className="clone-account">
      <span>
        Connected to GitHub{login && ` as ${login}`} · via {way}.
      </span>
      {viaApp && !isPersonal && links && (
        <Button
          variant="quiet"
          disabled={disabled}
          data-tip="Grant the Tarnwick App access to more repositories"
          onClick={() => void openExternalUrl(links.install)}
        >
          Manage repos
        </Button>
      )}
      {!viaApp && buildSettings.githubOAuthClientId && (
        <Button
          variant="quiet"
          disabled={disabled}
          data-tip="Connect through the Tarnwick GitHub App for a per-repository connection"
          onClick={onUseApp}
        >
          Use Tarnwick App
        </Button>
      )}
      <Button
        variant="quiet"
        disabled={disabled}
        data-tip="Disconnect and re-test the connection flow"
        onClick={onDisconnect}
      >
        Disconnect
      </Button>
    </p>
  );
}
