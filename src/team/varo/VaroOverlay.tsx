/*
 * Draws the small window for quick questions, or a prompt to sign in when nobody is. VaroOverlay
 * follows who is signed in, and QuickAsk holds the conversation. Both talk to the window through
 * the desktop bridge, and without a bridge their calls to it do nothing. As the window is hidden
 * rather than closed, whatever must be fresh is renewed on its shown event.
 */
import { useEffect, useRef, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { targetLink } from "../../lib/target.ts";
import { getAccount, isSignedIn } from "../../services/account.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { subscribeTargets } from "../../services/targets.ts";
import { AskView } from "./ask/AskView.tsx";
import { useVaroStatus } from "./device/useVaroStatus.ts";
import "./varoOverlay.css";

/**
 * The email stands for the person; null means signed out, or no account at hand.
 */
const readPerson = () => (isSignedIn() ? (getAccount()?.email ?? null) : null);

/**
 * The assistant's window that a shortcut calls up from anywhere; Escape sends it away. It is only hidden, so that the
 * conversation is there the next time, but somebody else may be signed in by then.
 */
export function VaroOverlay() {
  const overlay = getDesktopBridge()?.varoOverlay;
  // Whatever is opened from here goes to the full window as a link, since this one has no pages to
  // show it.
  useEffect(() => subscribeTargets((target) => overlay?.openFull(targetLink(target))), [overlay]);
  const [person, setPerson] = useState(readPerson);
  // Mounting happens once, so the person is read again at each showing. The same email changes
  // nothing.
  useEffect(() => overlay?.onShown(() => setPerson(readPerson())), [overlay]);
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => event.key === "Escape" && overlay?.hide();
    window.addEventListener("keydown", onKey);
    return () => window.removeEventListener("keydown", onKey);
  }, [overlay]);
  // The key ties the conversation to the person: another email discards the old QuickAsk with all
  // its state and mounts an empty one.
  if (person) return <QuickAsk key={person} />;
  return (
    <EmptyState icon="sparkles" title="Sign in to use VARO">
      <Button variant="primary" onClick={() => overlay?.openFull()}>
        Open Tarnwick
      </Button>
    </EmptyState>
  );
}

function QuickAsk() {
  const overlay = getDesktopBridge()?.varoOverlay;
  const { refresh, answersHere } = useVaroStatus();
  const field = useRef<HTMLTextAreaElement>(null);
  // Focus is set on mounting and again at each showing, because a hidden window stays mounted. The
  // status is refreshed along with it, and a failure there is ignored so that it doesn't become an
  // unhandled rejection.
  useEffect(() => {
    field.current?.focus();
    return overlay?.onShown(() => {
      field.current?.focus();
      refresh().catch(() => {});
    });
  }, [overlay, refresh]);
  return (
    <div className="varo-overlay">
      <header className="window-drag">
        <Icon name="sparkles" size={15} />
        <strong>VARO</strong>
        <span className="suite-hint">Esc to close</span>
        <Button variant="quiet" icon="external-link" onClick={() => overlay?.openFull()}>
          Open in Tarnwick
        </Button>
      </header>
      <AskView
        field={field}
        answersHere={answersHere}
        hint="Answers come only from documents you can open."
      />
    </div>
  );
}
