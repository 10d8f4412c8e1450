/*
 * Offers the ways to connect a GitHub account: the existing login of the `gh` program, the app's
 * device flow, or a token. Each way ends in `onConnected`, where the owner of the panel reloads
 * the account. While a device sign-in runs, its code view replaces the whole panel, and cancelling
 * or unmounting aborts it. The state of that sign-in lives in `useDeviceFlow`, which lets one
 * attempt run at a time and ignores what an aborted one still delivers.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { buildSettings } from "../../lib/buildSettings.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { copyToClipboard } from "../../services/clipboard.ts";
import {
  clearGitHubDisconnected,
  DEVICE_FLOW_DISABLED,
  type DeviceCodeReply,
  githubAppLinks,
  isGhCliSignedIn,
  signInWithDeviceFlow,
} from "../../services/github/index.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import { TokenForm } from "./TokenForm.tsx";
import "./connect.css";

interface GitHubConnectPanelProps {
  /** The account can be used now. */
  onConnected(): unknown;
  /** Other ways out, below the ones to connect. */
  footer?: ReactNode;
}

/** A build that belongs to no GitHub App connects by token, or by the login of the `gh` program. */
const hasApp = () => Boolean(buildSettings.githubOAuthClientId);

export function GitHubConnectPanel({ onConnected, footer }: GitHubConnectPanelProps) {
  // Without an app there is no device flow to offer, so the token form is the first view and gets
  // no way back.
  const [usesToken, setUsesToken] = useState(!hasApp());
  const [hasGhLogin, setHasGhLogin] = useState(false);
  const flow = useDeviceFlow(onConnected);
  useEffect(() => {
    // The answer may come after the panel has gone; the flag then keeps it from setting state.
    let left = false;
    void isGhCliSignedIn().then((signedIn) => !left && setHasGhLogin(signedIn));
    return () => {
      left = true;
    };
  }, []);

  if (flow.connecting) return <DeviceCode code={flow.code} onCancel={flow.cancel} />;
  // The mark of a deliberate disconnect is cleared first, because `onConnected` makes the dialogs
  // read the account again and that reading should already find it cleared.
  const takeGhLogin = () => {
    clearGitHubDisconnected();
    onConnected();
  };
  return (
    <div className="gh-connect">
      {hasGhLogin && (
        <>
          <p>
            You’re signed in to the GitHub CLI on this machine. Use that login to see your repositories again.
          </p>
          <Button variant="primary" icon="github" onClick={takeGhLogin}>
            Use my GitHub CLI login
          </Button>
          <p className="gh-connect-or">{hasApp() ? "or connect the app" : "or sign in with a token"}</p>
        </>
      )}
      {usesToken ? (
        <TokenForm onSignedIn={onConnected} onBack={hasApp() ? () => setUsesToken(false) : undefined} />
      ) : (
        <>
          <p>
            Connect your GitHub account through the Tarnwick App to browse and clone your repositories — no
            GitHub CLI required.
          </p>
          <Button variant="primary" icon="github" onClick={() => void flow.connect()}>
            Connect GitHub
          </Button>
          {flow.error && <DeviceFlowError error={flow.error} />}
        </>
      )}
      {footer}
      {!usesToken && (
        <Button variant="quiet" onClick={() => setUsesToken(true)}>
          Or sign in with a token / Enterprise
        </Button>
      )}
    </div>
  );
}

/** One sign-in at a time; leaving the view ends it. */
function useDeviceFlow(onConnected: () => unknown) {
  const [connecting, setConnecting] = useState(false);
  const [code, setCode] = useState<DeviceCodeReply | null>(null);
  const [error, setError] = useState("");
  // A ref and not state: `connect` must see a running attempt at once, even on a second click
  // before the next render, and a finished attempt must be able to tell whether it is still the
  // current one.
  const running = useRef<AbortController | null>(null);
  // Looks up the controller at unmount, so it aborts whichever attempt is running then and does
  // nothing if there is none.
  useEffect(() => () => running.current?.abort(), []);

  // Leaves `error` alone, so a failure stays readable once the panel is back.
  const end = () => {
    running.current = null;
    setConnecting(false);
    setCode(null);
  };
  return {
    connecting,
    code,
    error,
    async connect() {
      // A second call is dropped and doesn't restart the sign-in, which would invalidate the code
      // on the screen.
      if (running.current) return;
      const attempt = new AbortController();
      running.current = attempt;
      setConnecting(true);
      setError("");
      const showCode = (reply: DeviceCodeReply) => {
        // The code can arrive after a cancel. Without this check the browser would still open for
        // a sign-in that nobody is waiting for.
        if (attempt.signal.aborted) return;
        setCode(reply);
        void openExternalUrl(reply.verification_uri);
      };
      try {
        await signInWithDeviceFlow(showCode, attempt.signal);
        // Waiting here keeps the code view up until the owner has reloaded the account, and a
        // failure of that reload is shown like one of the sign-in.
        if (!attempt.signal.aborted) await onConnected();
      } catch (problem) {
        // Aborting may make the sign-in reject, which is no error to the user who cancelled.
        if (!attempt.signal.aborted) setError(messageOf(problem));
      } finally {
        // After a cancel and a new `connect`, the first attempt can finish while the second runs.
        // `running.current` is then the second controller, so the first must not clear its state.
        if (running.current === attempt) end();
      }
    },
    cancel() {
      // The view returns at once through `end`, without waiting for the aborted request to settle.
      running.current?.abort();
      end();
    },
  };
}

function DeviceCode({ code, onCancel }: { code: DeviceCodeReply | null; onCancel(): void }) {
  // `connecting` is set before GitHub has answered, so there is a time without a code.
  if (!code) return <p role="status">Starting GitHub sign-in…</p>;
  const { user_code, verification_uri } = code;
  return (
    <div className="gh-connect">
      <p>Enter this code on the GitHub page that just opened, then authorize the Tarnwick app:</p>
      <button
        type="button"
        className="gh-connect-code"
        data-tip="Copy code"
        onClick={() => void copyToClipboard(user_code)}
      >
        {user_code}
        <Icon name="clipboard" size={15} />
      </button>
      <p>
        Didn’t open?{" "}
        <button type="button" className="text-link" onClick={() => void openExternalUrl(verification_uri)}>
          Open {verification_uri}
        </button>
      </p>
      <p role="status">Waiting for authorization…</p>
      <Button onClick={onCancel}>Cancel</Button>
    </div>
  );
}

function DeviceFlowError({ error }: { error: string }) {
  const links = githubAppLinks();
  // The instructions are useful only with a link to the app's settings. Without links even this
  // particular error is shown as plain text.
  if (error !== DEVICE_FLOW_DISABLED || !links) {
    return (
      <p className="gh-connect-error" role="alert">
        {error}
      </p>
    );
  }
  return (
    <div className="gh-connect-box" role="alert">
      <strong>Device sign-in isn’t enabled yet.</strong>
      <p>
        The Tarnwick GitHub App needs its one-time “Enable Device Flow” setting turned on. Open the app
        settings, tick <b>Enable Device Flow</b> (under Optional features), save, then connect again.
      </p>
      <Button onClick={() => void openExternalUrl(links.settings)}>Open app settings</Button>
    </div>
  );
}
