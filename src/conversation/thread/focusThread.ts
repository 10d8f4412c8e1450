import { focusNextFrame } from "../../app/popup/dismiss.ts";

/** Lets the user go on writing in a session's thread, once it is on the screen. One that still opens passes the keys on. */
export function focusThread(sessionId: string): void {
  focusNextFrame(() => {
    const session = `[data-session="${CSS.escape(sessionId)}"]`;
    const place = `.thread${session} .composer textarea, .tile-closed${session}`;
    document.querySelector<HTMLElement>(place)?.focus({ preventScroll: true });
  });
}
