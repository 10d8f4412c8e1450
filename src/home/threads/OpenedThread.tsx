/*
 * Shows a conversation as soon as its session has events, and a placeholder until then. An effect
 * asks the fleet to show the session; when the events arrive through the session prop,
 * SessionThread takes the place of ClosedThread. If opening fails, the message is shown with a
 * button that starts another try.
 */
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { ListedSession } from "../../agents/types.ts";
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { Spinner } from "../../app/controls/Spinner.tsx";
import { focusThread } from "../../conversation/thread/focusThread.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { SessionThread, type SessionThreadProps } from "./SessionThread.tsx";

interface OpenedThreadProps extends Omit<SessionThreadProps, "session"> {
  session: ListedSession;
}

/** A conversation, whose events may have to be read from the disk first. They stay for as long as it is shown. */
export function OpenedThread({ session, ...props }: OpenedThreadProps) {
  const { id } = session;
  const { host } = props;
  const [tries, setTries] = useState(0);
  const [problem, setProblem] = useState("");
  // biome-ignore lint/correctness/useExhaustiveDependencies: each try asks the disk again
  useEffect(() => {
    // hide is returned as the cleanup, so each show is paired with one hide: on unmounting, for
    // another id and before a new try.
    const { opened, hide } = host.fleet.show(id);
    opened.catch((error: unknown) => setProblem(messageOf(error)));
    return hide;
  }, [host, id, tries]);
  // Stands after the hooks, which must run on each render. So show is also called for a session
  // that already has its events.
  if (session.events) return <SessionThread {...props} session={session} />;
  const tryAgain = () => {
    // Clearing the problem brings the spinner back, and the raised count makes the effect run
    // again.
    setProblem("");
    setTries(tries + 1);
  };
  return <ClosedThread id={id} problem={problem} onTryAgain={tryAgain} />;
}

interface ClosedThreadProps {
  id: string;
  problem: string;
  onTryAgain(): void;
}

function ClosedThread({ id, problem, onTryAgain }: ClosedThreadProps) {
  const place = useRef<HTMLDivElement>(null);
  // The cleanup of a layout effect runs before the element leaves the page, while the focus is
  // still inside it. In a plain effect it could run after the removal, when the focus has already
  // fallen back to the body.
  useLayoutEffect(() => {
    const element = place.current;
    // The keys go on to the conversation that takes its place.
    return () => {
      if (element?.contains(document.activeElement)) focusThread(id);
    };
  }, [id]);
  return (
    <div ref={place} className="tile-closed" data-session={id} tabIndex={-1}>
      {problem ? (
        <EmptyState icon="triangle-alert" title={problem}>
          <p>Its file may be damaged or gone, or the disk doesn't answer.</p>
          <Button onClick={onTryAgain}>Try again</Button>
        </EmptyState>
      ) : (
        <Spinner size={20} label="Opening the conversation" />
      )}
    </div>
  );
}
