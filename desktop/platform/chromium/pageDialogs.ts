/**
 * What web pages in a window ask the user with `alert`, `confirm` and `prompt`. The window shows it: while the browser has
 * such a dialog open, it closes the window without asking anybody whether it may go.
 */
import { BLOCKING_PATH } from "./network.ts";

export interface PageQuestion {
  kind: "alert" | "confirm" | "prompt";
  message: string;
  value: string;
}

/** Sent as text, so it stands alone. */
function askByWindow(path: string): void {
  if (window === window.top) return;
  // Others change these, to watch or to play a server.
  const { open, send } = XMLHttpRequest.prototype;
  /** A page that never ends asking is left to the browser, which offers to silence it. */
  let left = 20;
  const ask = (kind: PageQuestion["kind"], message: unknown, value: unknown = "") => {
    if (left-- <= 0) return null;
    try {
      const request = new XMLHttpRequest();
      open.call(request, "POST", path, false);
      send.call(request, JSON.stringify({ kind, message: String(message), value: String(value) }));
      const reply = JSON.parse(request.responseText) as { answer: unknown };
      return "answer" in reply ? reply : null;
    } catch {
      // The site's policy allows no requests, or the page is about to go.
      return null;
    }
  };
  const { alert, confirm, prompt } = window;
  window.alert = (message: unknown = "") => {
    if (!ask("alert", message)) alert(message);
  };
  window.confirm = (message = "") => {
    const reply = ask("confirm", message);
    return reply ? (reply.answer as boolean) : confirm(message);
  };
  window.prompt = (message = "", value) => {
    const reply = ask("prompt", message, value);
    return reply ? (reply.answer as string | null) : prompt(message, value);
  };
}

export const PAGE_DIALOGS = `(${askByWindow})(${JSON.stringify(BLOCKING_PATH)});`;
