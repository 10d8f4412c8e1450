import { focusNextFrame } from "../../app/popup/dismiss.ts";

/** A conversation that has only just begun may not be drawn with the next frame. */
const PATIENCE_MS = 1000;

/**
 * Lets the user go on writing in a session's thread, once it is on the screen, unless they turn elsewhere before. One that
 * still opens passes the keys on.
 */
export function focusThread(sessionId: string): void {
  const session = `[data-session="${CSS.escape(sessionId)}"]`;
  const place = `.thread${session} .composer textarea, .tile-closed${session}`;
  const end = performance.now() + PATIENCE_MS;
  let before: Element | null | undefined;
  const look = () =>
    focusNextFrame(() => {
      const found = document.querySelector<HTMLElement>(place);
      before ??= document.activeElement;
      if (found) found.focus({ preventScroll: true });
      else if (document.activeElement === before && performance.now() < end) look();
    });
  look();
}
