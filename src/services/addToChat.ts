import { requestNewAgent } from "./buses.ts";

const EVENT = "tarnwick.addToChat";
const LOOK_MS = 100;
const MOST_LOOKS = 20;

interface Offer {
  text: string;
  root?: string | undefined;
}

/** Answers whether a composer has taken it. */
const offer = (detail: Offer): boolean =>
  !window.dispatchEvent(new CustomEvent(EVENT, { detail, cancelable: true }));

/**
 * Offers text to the chat composer on screen. `root`: it is about this folder, so that a conversation about another one gets
 * none of it; a new agent does.
 */
export function addToChat(text: string, root?: string): void {
  if (!text || offer({ text, root }) || !root) return;
  requestNewAgent();
  let looks = 0;
  const timer = setInterval(() => {
    looks += 1;
    if (offer({ text, root }) || looks === MOST_LOOKS) clearInterval(timer);
  }, LOOK_MS);
}

/** The listener answers whether it has taken the text. */
export function onAddToChat(listener: (offer: Offer) => boolean): () => void {
  const hear = (event: Event) => {
    if (!event.defaultPrevented && listener((event as CustomEvent<Offer>).detail)) event.preventDefault();
  };
  window.addEventListener(EVENT, hear);
  return () => window.removeEventListener(EVENT, hear);
}
