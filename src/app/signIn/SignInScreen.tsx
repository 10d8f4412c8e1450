/*
 * Draws the signed-out screen as one card that shows a single panel at a time, chosen by a state
 * union. Starting a sign-in shows the waiting panel, hands an abort signal to signInWithBrowser
 * and fills in the ticket when it arrives; success navigates to the root, failure shows the error
 * panel. The team panel goes another way and moves the app to a different server through
 * teamServer. One ref holds the running attempt, so that leaving, cancelling or starting again can
 * abort it.
 */
import { useEffect, useRef, useState } from "react";
import { useNavigate } from "react-router";
import { buildSettings } from "../../lib/buildSettings.ts";
import { type DeviceCodeTicket, deviceVerificationUrl } from "../../services/controlPlane/deviceSignIn.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import { Button } from "../controls/Button.tsx";
import { Spinner } from "../controls/Spinner.tsx";
import { TextField } from "../controls/TextField.tsx";
import { useAction } from "../useAction.ts";
import { signInErrorText, signInWithBrowser } from "./deviceSignIn.ts";
import { GitHubLogo, GoogleLogo } from "./ProviderLogos.tsx";
import { connectToServer, returnToThisComputer } from "./teamServer.tsx";
import "./signIn.css";

/**
 * The ticket is optional because the waiting panel appears before the server has answered with a
 * code. A message exists only in the error panel, so the compiler rejects reading it in another
 * one.
 */
type ScreenState =
  | { panel: "launch" }
  | { panel: "team" }
  | { panel: "authorizing"; ticket?: DeviceCodeTicket }
  | { panel: "error"; message: string };

/** Where every signed-out user lands. Always drawn light, like the pages of the site that it leads to. */
export function SignInScreen() {
  const navigate = useNavigate();
  const [state, setState] = useState<ScreenState>({ panel: "launch" });
  // A ref and not state: replacing the controller needs no new render, and the cleanup below reads
  // whichever attempt is the latest when the screen goes.
  const attempt = useRef<AbortController | null>(null);
  useEffect(() => () => attempt.current?.abort(), []);

  // Serves both provider buttons and "Try again". Its own catch turns failures into the error
  // panel, so callers needn't handle a rejection.
  const start = async () => {
    // Must come before the ref is overwritten: afterwards nothing could reach the old controller,
    // and the former attempt would go on polling beside the new one.
    attempt.current?.abort();
    attempt.current = new AbortController();
    // Kept in a local, since by the time this attempt fails the ref may hold a newer controller
    // whose signal isn't aborted. The catch would then show the old attempt's failure over the new
    // one.
    const { signal } = attempt.current;
    setState({ panel: "authorizing" });
    try {
      // Resolves only after the account has been stored, so the navigation below comes to a
      // signed-in app. The callback runs once, before the browser is opened, and not for an
      // attempt aborted while the code was being fetched.
      await signInWithBrowser(signal, (ticket) => setState({ panel: "authorizing", ticket }));
      getDesktopBridge()?.comeForward?.();
      // Replaces the history entry, so that going back doesn't lead to the sign-in screen again.
      navigate("/", { replace: true });
    } catch (error) {
      // Cancelled, or replaced by a newer attempt.
      if (!signal.aborted) setState({ panel: "error", message: signInErrorText(error) });
    }
  };
  const backToLaunch = () => {
    // The aborted attempt rejects later, and its catch stays silent because its signal is aborted;
    // the launch panel set here therefore remains. Coming from the team or error panel, there may
    // be no attempt or a finished one, and the abort then changes nothing.
    attempt.current?.abort();
    setState({ panel: "launch" });
  };

  return (
    <main className="signin theme-light">
      <div className="signin-card">
        <img src="/logo.png" alt="Tarnwick" width="64" height="64" />
        {state.panel === "launch" && (
          <SignInLaunch onStart={start} onTeam={() => setState({ panel: "team" })} />
        )}
        {state.panel === "team" && <TeamServerPanel onBack={backToLaunch} />}
        {state.panel === "authorizing" && <Authorizing ticket={state.ticket} onCancel={backToLaunch} />}
        {state.panel === "error" && (
          <>
            <p role="alert" className="signin-error">
              {state.message}
            </p>
            <Button variant="primary" className="signin-wide" onClick={start}>
              Try again
            </Button>
            <Button variant="quiet" onClick={backToLaunch}>
              Back
            </Button>
          </>
        )}
      </div>
    </main>
  );
}

/** Both buttons start the same sign-in; the provider is chosen in the browser. */
function SignInLaunch({ onStart, onTeam }: { onStart(): void; onTeam(): void }) {
  // Decides the note and the label of the team button. If set, it has to be an absolute URL,
  // because new URL throws on anything else while rendering.
  const server = buildSettings.accountServer;
  return (
    <>
      <p className="signin-maker">Ordivex</p>
      <Button className="signin-wide" onClick={onStart}>
        <GoogleLogo />
        Continue with Google
      </Button>
      <Button className="signin-wide" onClick={onStart}>
        <GitHubLogo />
        Continue with GitHub
      </Button>
      <p className="signin-note">
        Tarnwick's AI features require you to be signed in. Sign-in opens in your browser and returns you here
        automatically.
      </p>
      {!server && (
        <p className="signin-note">
          It makes an account on this computer only. Google and GitHub aren't asked.
        </p>
      )}
      {server && (
        <p className="signin-note">
          Your account is on <strong>{new URL(server).host}</strong>.
        </p>
      )}
      {getDesktopBridge() && (
        <Button variant="quiet" onClick={onTeam}>
          {server ? "Use another server" : "Use my team's server"}
        </Button>
      )}
    </>
  );
}

function TeamServerPanel({ onBack }: { onBack(): void }) {
  const [address, setAddress] = useState("");
  // Connecting and returning to this computer share one run, so either of them disables both
  // buttons, and the address field shows the error of both.
  const { busy, error, run } = useAction();
  return (
    <form
      className="signin-team"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew, losing the
        // typed address.
        event.preventDefault();
        void run(() => connectToServer(address));
      }}
    >
      <h1>Your team's server</h1>
      <TextField
        label="Address"
        hint="You saw it when you accepted the invitation."
        error={error}
        placeholder="https://tarnwick.example.com"
        value={address}
        autoFocus
        onChange={(event) => setAddress(event.target.value)}
      />
      <Button type="submit" variant="primary" className="signin-wide" disabled={busy || !address.trim()}>
        Continue
      </Button>
      {buildSettings.accountServer && (
        <Button disabled={busy} onClick={() => void run(returnToThisComputer)}>
          Use this computer instead
        </Button>
      )}
      <Button variant="quiet" onClick={onBack}>
        Back
      </Button>
    </form>
  );
}

/**
 * Without a ticket there is only the spinner and Cancel, so the user can give up while the code is
 * still being fetched. Reopening the browser uses the same ticket, so the code on the screen stays
 * valid for the attempt that is polling.
 */
function Authorizing({ ticket, onCancel }: { ticket?: DeviceCodeTicket; onCancel(): void }) {
  return (
    <>
      <h1>Finish signing in in your browser</h1>
      <Spinner size={20} label="Waiting for the browser" />
      {ticket && (
        <>
          <output className="signin-code selectable">{ticket.user_code}</output>
          <p className="signin-note">
            Confirm this code matches the one shown in your browser, then continue with Google or GitHub.
          </p>
          <Button className="signin-wide" onClick={() => openExternalUrl(deviceVerificationUrl(ticket))}>
            Reopen browser
          </Button>
          <p className="signin-note">
            Or open this address yourself:
            <br />
            <span className="selectable">{deviceVerificationUrl(ticket)}</span>
          </p>
        </>
      )}
      <Button variant="quiet" onClick={onCancel}>
        Cancel
      </Button>
    </>
  );
}
