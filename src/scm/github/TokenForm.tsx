import { type FormEvent, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { PUBLIC_GITHUB_HOST } from "../../lib/githubAddresses.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { getGitHubHost, signInWithToken } from "../../services/github/index.ts";

const presentHost = () => (getGitHubHost() === PUBLIC_GITHUB_HOST ? "" : getGitHubHost());

interface TokenFormProps {
  onSignedIn(): unknown;
  onBack?: (() => void) | undefined;
}

export function TokenForm({ onSignedIn, onBack }: TokenFormProps) {
  const [host, setHost] = useState(presentHost);
  const [token, setToken] = useState("");
  const [verifying, setVerifying] = useState(false);
  const [error, setError] = useState("");
  const signIn = async (event: FormEvent) => {
    event.preventDefault();
    if (verifying) return;
    setVerifying(true);
    setError("");
    try {
      await signInWithToken(token, host.trim() || null);
      setToken("");
      await onSignedIn();
    } catch (problem) {
      setError(messageOf(problem) || "Could not verify the token.");
    } finally {
      setVerifying(false);
    }
  };
  return (
    <form className="gh-connect" onSubmit={signIn}>
      <p>
        Sign in with a Personal Access Token. For GitHub Enterprise Server, enter your host (e.g.
        github.example.com).
      </p>
      <TextField
        label="Host"
        placeholder={`${PUBLIC_GITHUB_HOST} (or your Enterprise host)`}
        disabled={verifying}
        value={host}
        onChange={(event) => setHost(event.target.value)}
      />
      <TextField
        label="Token"
        type="password"
        data-autofocus
        placeholder="Personal Access Token (repo, read:org, read:user)"
        disabled={verifying}
        value={token}
        error={error}
        onChange={(event) => setToken(event.target.value)}
      />
      <div className="gh-connect-actions">
        <Button type="submit" variant="primary" disabled={verifying || !token.trim()}>
          {verifying ? "Verifying…" : "Sign in"}
        </Button>
        {onBack && (
          <Button variant="quiet" onClick={onBack}>
            ← Back
          </Button>
        )}
      </div>
    </form>
  );
}
