import { focusNextFrame } from "../../app/popup/dismiss.ts";

/** Lets the user go on writing in a session's thread, once it is on the screen. */
export function focusThread(sessionId: string): void {
  focusNextFrame(() => {
    const field = `.thread[data-session="${CSS.escape(sessionId)}"] .composer textarea`;
    document.querySelector<HTMLElement>(field)?.focus({ preventScroll: true });
  });
}
