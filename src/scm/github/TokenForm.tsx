/*
 * Signs in to GitHub, or to an Enterprise host, with a token that the user pastes. Submitting
 * verifies the token, empties its field and then tells the owner, all within one `run`, so the
 * form stays disabled until the owner has finished too.
 */
import { type FormEvent, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { useAction } from "../../app/useAction.ts";
import { PUBLIC_GITHUB_HOST } from "../../lib/githubAddresses.ts";
import { getGitHubHost, signInWithToken } from "../../services/github/index.ts";

/**
 * The public host is given as "", so the field shows its placeholder and not a value the user
 * would have to delete.
 */
const presentHost = () => (getGitHubHost() === PUBLIC_GITHUB_HOST ? "" : getGitHubHost());

interface TokenFormProps {
  onSignedIn(): unknown;
  onBack?: (() => void) | undefined;
}

export function TokenForm({ onSignedIn, onBack }: TokenFormProps) {
  // Passed as a function, so the host is read once at mount and later renders don't overwrite what
  // was typed.
  const [host, setHost] = useState(presentHost);
  const [token, setToken] = useState("");
  const { busy, error, run } = useAction();
  const signIn = (event: FormEvent) => {
    // Keeps the browser from submitting the form itself, which would reload the page.
    event.preventDefault();
    void run(async () => {
      // A blank host goes out as null, not as an empty name.
      await signInWithToken(token, host.trim() || null);
      // Reached only after success. A rejected token stays in the field, where it can be
      // corrected.
      setToken("");
      await onSignedIn();
    });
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
        disabled={busy}
        value={host}
        onChange={(event) => setHost(event.target.value)}
      />
      <TextField
        label="Token"
        type="password"
        data-autofocus
        placeholder="Personal Access Token (repo, read:org, read:user)"
        disabled={busy}
        value={token}
        error={error}
        onChange={(event) => setToken(event.target.value)}
      />
      <div className="gh-connect-actions">
        <Button type="submit" variant="primary" disabled={busy || !token.trim()}>
          {busy ? "Verifying…" : "Sign in"}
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
