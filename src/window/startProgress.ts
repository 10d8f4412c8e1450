const QUIET_MS = 1000;

/** Stands in the window until that is drawn: the first start after an update may read every conversation. */
export function createStartProgress(root: Element | null): (done: number, total: number) => void {
  const started = Date.now();
  const place = document.createElement("div");
  place.className = "start-progress";
  place.role = "status";
  return (done, total) => {
    if (Date.now() - started < QUIET_MS) return;
    if (!place.isConnected) root?.append(place);
    const counts = `${done.toLocaleString("en")} of ${total.toLocaleString("en")}`;
    place.textContent = `Looking through your conversations, so that the next start is quick: ${counts}`;
  };
}
