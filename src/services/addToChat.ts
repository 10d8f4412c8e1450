const EVENT = "tarnwick.addToChat";

/** Offers text to the chat composer on screen. */
export function addToChat(text: string): void {
  if (text) window.dispatchEvent(new CustomEvent(EVENT, { detail: text }));
}

export function onAddToChat(listener: (text: string) => void): () => void {
  const hear = (event: Event) => listener((event as CustomEvent<string>).detail);
  window.addEventListener(EVENT, hear);
  return () => window.removeEventListener(EVENT, hear);
}
