const PAUSE_MS = 60_000;

/** For what others change in the cloud: asks now, whenever the user comes back, and each minute that they look on. */
export function whileWatched(ask: (signal: AbortSignal) => unknown): () => void {
  const stopped = new AbortController();
  const tick = () => {
    if (document.visibilityState === "visible") ask(stopped.signal);
  };
  tick();
  const timer = setInterval(tick, PAUSE_MS);
  window.addEventListener("focus", tick);
  return () => {
    stopped.abort();
    clearInterval(timer);
    window.removeEventListener("focus", tick);
  };
}
