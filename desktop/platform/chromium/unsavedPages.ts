/**
 * What web pages would lose if they went. The browser never asks in their name: whoever leads one away, or lets its window
 * go, asks the page first.
 */
import { answerWithin } from "../../../src/lib/wait.ts";
import type { CDPSession } from "./browser.ts";

/** A page with a text that its user may lose. */
export interface UnsavedPage {
  title: string;
  /** The page doesn't answer whether something would be lost: it may compute without end. */
  isStuck: boolean;
}

/** A page that says nothing for so long can't be asked. */
const ASK_MS = 2000;

/**
 * Sent to the browser as text, so it stands alone. As there, a page that the user has only looked at has no say, but the
 * frames in it have.
 */
export function wouldAsk(page: Window): boolean {
  try {
    const event = page.document.createEvent("BeforeUnloadEvent") as BeforeUnloadEvent;
    event.initEvent("beforeunload", false, true);
    const isRefused = !page.dispatchEvent(event) || event.returnValue !== "";
    if (isRefused && page.navigator.userActivation.hasBeenActive) return true;
    return Array.from({ length: page.length }, (_, index) => page[index] as Window).some(wouldAsk);
  } catch {
    // A frame with a process of its own, which is asked by itself.
    return false;
  }
}

/** Asks the page what would be lost: answers its title, "" for nothing, null where it doesn't answer. */
export function askPage(session: CDPSession): Promise<string | null> {
  const expression = `(${wouldAsk})(window) ? document.title || location.host : ""`;
  const answer = session.send("Runtime.evaluate", { expression }).then(
    ({ result }) => String(result.value ?? ""),
    // The page has gone.
    () => "",
  );
  return answerWithin(ASK_MS, answer, null);
}
