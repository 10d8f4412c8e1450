/** A text prompt that the asking page's script waits for. */
import { handleBlocking } from "./bridge.ts";
import type { HostWindow, Platform } from "./platform/types.ts";

/**
 * A page title that begins with this carries an answer as JSON after the prefix; showPrompt reads
 * it as it reads an answer address.
 */
export const RESULT = "tw-prompt-result:";
/**
 * Where the prompt's page tries to go with its answer; the shell reads the address and refuses the visit.
 * A title would do for short texts, but browsers collapse white space in titles and cut them.
 */
const ANSWER_URL = "https://prompt-answer.tarnwick.localhost/?";

/**
 * Both limits count UTF-16 units and are applied before the texts are encoded into the data:
 * address, which grows further through escaping.
 */
const MAX_MESSAGE = 2000;
const MAX_VALUE = 10_000;

const PAGE_STYLE = `
  :root { color-scheme: light dark; }
  * { box-sizing: border-box; }
  body { margin: 0; padding: 12px; height: 100vh; display: flex; flex-direction: column; gap: 8px;
    font: 13px system-ui, sans-serif; background: light-dark(#f5f5f5, #1e1e1e); color: light-dark(#1a1a1a, #eee); }
  #message { flex: 1; min-height: 0; overflow: auto; white-space: pre-wrap; overflow-wrap: anywhere; }
  input { width: 100%; padding: 6px 8px; font: inherit; }
  .row { display: flex; justify-content: flex-end; gap: 8px; }
  button { min-width: 72px; padding: 5px 12px; font: inherit; border-radius: 6px;
    border: 1px solid light-dark(#bbb, #555); background: light-dark(#fff, #333); color: inherit; }
  #ok { background: #1f6feb; border-color: #1f6feb; color: #fff; }
  :focus-visible { outline: 2px solid #1f6feb; outline-offset: 1px; }`;

/**
 * Runs after page() has declared `data`. The message goes in as textContent, so markup in it shows
 * as plain text. The answer travels as encoded JSON to tell an empty text from a cancelled prompt:
 * "a b" gives ?%22a%20b%22, an empty field ?%22%22, and Cancel or Escape ?null.
 */
const PAGE_SCRIPT = `
  const input = document.getElementById("value");
  document.getElementById("message").textContent = data.message;
  input.value = data.value;
  input.focus();
  input.select();
  const answer = (text) => { location.href = data.answerUrl + encodeURIComponent(JSON.stringify(text)); };
  document.getElementById("ok").onclick = () => answer(input.value);
  document.getElementById("cancel").onclick = () => answer(null);
  addEventListener("keydown", (event) => {
    if (event.key === "Escape") answer(null);
    else if (event.key === "Enter" && event.target === input) answer(input.value);
  });`;

export function page(message: string, value: string): string {
  const data = JSON.stringify({ message, value, answerUrl: ANSWER_URL }).replaceAll("<", "\\u003c");
  // The page's own policy forbids every outside resource, so style and script have to stay inline.
  return `<!doctype html>
<html lang="en"><head><meta charset="utf-8"><title>Tarnwick</title>
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'">
<style>${PAGE_STYLE}</style></head>
<body><div id="message"></div><input id="value" type="text" aria-labelledby="message">
<div class="row"><button id="cancel">Cancel</button><button id="ok">OK</button></div>
<script>const data = ${data};${PAGE_SCRIPT}</script></body></html>`;
}

/**
 * Only a JSON string counts as an answer: "\"\"" gives an empty text, while null, a number or
 * broken JSON gives null, the same as Cancel.
 */
function parseAnswer(json: string): string | null {
  try {
    const answer: unknown = JSON.parse(json);
    return typeof answer === "string" ? answer : null;
  } catch {
    return null;
  }
}

export function showPrompt(
  platform: Platform,
  owner: HostWindow | null,
  message: string,
  value: string,
): Promise<string | null> {
  const window = platform.createWindow({
    title: "Tarnwick",
    width: 420,
    height: 150,
    resizable: false,
    minimizable: false,
    maximizable: false,
    fullscreenable: false,
    parent: owner ?? undefined,
  });
  return new Promise((resolve) => {
    const finish = (answer: string | null) => {
      // Resolving comes before destroying: if destroy raises "closed", that listener calls
      // finish(null), which can no longer replace the answer. For later calls resolve does
      // nothing, and the check avoids a second destroy.
      resolve(answer);
      if (!window.isDestroyed) window.destroy();
    };
    // No navigation is ever allowed, so the visit to the answer address ends up in `refused`,
    // where the text after the prefix is decoded.
    window.setNavigationPolicy({
      allowNavigation: () => false,
      refused: (url) => {
        if (url.startsWith(ANSWER_URL)) finish(parseAnswer(decodeURIComponent(url.slice(ANSWER_URL.length))));
      },
    });
    window.on("page-title", (title) => {
      if (title.startsWith(RESULT)) finish(parseAnswer(title.slice(RESULT.length)));
    });
    // A window closed without an answer, a crashed page and a failed load all count as Cancel;
    // otherwise the promise would stay open and the asking page's script would stand still.
    window.on("closed", () => finish(null));
    window.on("page-gone", () => finish(null));
    window.on("ready-to-show", () => window.show());
    // The page contains # in its styles, which would start a fragment and cut the document off if
    // it weren't encoded.
    const address = `data:text/html;charset=utf-8,${encodeURIComponent(page(message, value))}`;
    window.load(address).catch(() => finish(null));
  });
}

/** The text form of what a page sent, cut to a length and never in the middle of a character. */
function clampText(value: unknown, length: number): string {
  // null and undefined become an empty text. Where the cut splits a surrogate pair, toWellFormed
  // turns the remaining half into U+FFFD.
  return String(value ?? "")
    .slice(0, length)
    .toWellFormed();
}

export function registerPrompt(platform: Platform, getWindow: () => HostWindow | null): void {
  handleBlocking(platform.ipc, "dialog:promptSync", (event, message, value) =>
    showPrompt(
      platform,
      event.window ?? getWindow(),
      clampText(message, MAX_MESSAGE),
      clampText(value, MAX_VALUE),
    ),
  );
}
