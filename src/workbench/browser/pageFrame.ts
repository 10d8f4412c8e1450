/**
 * A page in a frame: the recorder in it tells where it is and what goes wrong, and runs scripts for the application.
 */
import { isFocusLost } from "../../app/lostFocus.ts";
import { framedHostLabel } from "../../lib/framedPage.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { wait } from "../../lib/wait.ts";
import { type DevtoolsEvent, framedPageUrl } from "../../services/browser/index.ts";

import { limitFrame } from "./frameRights.ts";

interface PageListener {
  /** The page is at this address, or has a new title. `slot` names the place in the browser's own history. */
  shown(url: string, title: string, slot: string): void;
  leaving(): void;
  /** There will be no page, and why. */
  refused(reason: string): void;
  /** The user followed a link to another site. */
  visit(url: string): void;
  recorded(event: DevtoolsEvent): void;
  /** The page may not reach this address. */
  kept(url: string): void;
}

export interface PageFrame {
  load(url: string): void;
  /** Loads the address as a step of the user's: the way back leads to what was typed into the page before. */
  visit(url: string): void;
  /** A page that is alive keeps its place, and asks by itself; any other one is loaded from this address if it may go. */
  reload(url: string, mayLeave: () => Promise<boolean>): void;
  /**
   * Leads back or forward to a place in the browser's own history, where the page may still run and keeps what was
   * typed, or loads it anew. Resolves with whether the frame has kept its document.
   */
  step(url: string, slot: string): Promise<boolean>;
  /** Whether that place is within the page: a step there costs nothing. */
  holds(slot: string): Promise<boolean>;
  /** The script's last value. Rejects when it fails, or when the page doesn't answer. */
  run(script: string): Promise<unknown>;
  dispose(): void;
}

const STEP_MS = 1000;

/**
 * Runs in the page. Its place may hold another one by now. All frames share one history: the browser refuses a step
 * that would move others as well, or forgets it without a word. It may also list the current place twice, which only
 * the key tells.
 */
const traverse = (slot: string, address: string) => `(() => {
  const { currentEntry } = navigation;
  const entry = navigation.entries().find(({ key }) => key === ${JSON.stringify(slot)});
  if (entry?.url !== ${JSON.stringify(address)} || entry.key === currentEntry?.key) return null;
  const giveUp = () => {
    if (navigation.currentEntry !== currentEntry) return;
    const payload = { slot: entry.key, isLast: !navigation.canGoForward };
    parent.postMessage({ __twdevtools: true, kind: "barred", payload }, "*");
  };
  const forgotten = setTimeout(giveUp, ${STEP_MS});
  const heard = () => clearTimeout(forgotten);
  navigation.addEventListener("navigate", heard, { once: true });
  const { committed, finished } = navigation.traverseTo(entry.key);
  committed.catch(({ name }) => name === "SecurityError" && giveUp());
  finished.catch(() => {});
  return entry.sameDocument;
})()`;

const ANSWER_MS = 5000;
const FIRST_PAGE_MS = 1000;
const MAX_TEXT = 10_000;
const textOf = (value: unknown) => String(value ?? "").slice(0, MAX_TEXT);

/** Whatever the page sent, as a record of ours. */
function readEvent(kind: unknown, t: number, payload: Record<string, unknown>): DevtoolsEvent | null {
  if (kind === "console") return { kind, t, level: textOf(payload.level), text: textOf(payload.text) };
  if (kind !== "network") return null;
  const { method, status, url, error, ms } = payload;
  return {
    kind,
    t,
    method: textOf(method),
    status: Number(status) || 0,
    url: textOf(url),
    ...(error !== undefined && { error: textOf(error) }),
    ...(typeof ms === "number" && { ms }),
  };
}

/** A page can say anything of itself; the origin that its site has in the frame tells the truth. */
async function isAt(url: URL, frameOrigin: string): Promise<boolean> {
  if (url.origin === frameOrigin) return true;
  const hash = await crypto.subtle.digest("SHA-256", new TextEncoder().encode(url.origin));
  const digits = [...new Uint8Array(hash)].map((byte) => byte.toString(16).padStart(2, "0")).join("");
  return URL.parse(frameOrigin)?.hostname === `${framedHostLabel(digits)}.localhost`;
}

export function connectPage(frame: HTMLIFrameElement, listener: PageListener): PageFrame {
  const calls = new Map<number, PromiseWithResolvers<unknown>>();
  let lastCall = 0;
  /** What the frame was last told to show. Another time the same address is another wish. */
  let wanted: object | null = null;
  /** While the first page is just about to come, the browser forgets where else the frame is sent. */
  let firstPage: Promise<unknown> | null = null;
  const begun = Promise.withResolvers<void>();
  let lastTold = 0;
  let lastShown = 0;
  /** A page that is just going doesn't hear of a step, or can't take it any more: the next one is told again. */
  let stepping: { wish: object; url: string; slot: string; tell(): void } | null = null;
  let lastSlot = "";

  /** The browser takes the keys from a frame in which another site's page comes. */
  let hadKeys = false;
  const noteKeys = ({ target }: FocusEvent) => {
    hadKeys = target === frame;
  };
  const returnKeys = () => {
    if (!hadKeys || (document.activeElement !== frame && !isFocusLost())) return;
    // The window may believe that its frame still has them.
    frame.blur();
    frame.focus();
  };

  let isHidden = false;
  const tellHidden = () => frame.contentWindow?.postMessage({ __twhidden: isHidden }, "*");
  const visibility = new IntersectionObserver((changes) => {
    isHidden = changes.at(-1)?.isIntersecting === false;
    tellHidden();
  });
  visibility.observe(frame);

  const showPage = async (address: string, title: string, slot: string, frameOrigin: string) => {
    const turn = ++lastTold;
    const url = URL.parse(address);
    if (!url || !(await isAt(url, frameOrigin)) || turn < lastShown) return;
    lastShown = turn;
    listener.shown(address, title, slot);
  };

  const recordOf = (sent: { kind?: unknown; t?: unknown; payload?: unknown } | null) => {
    const payload = (sent?.payload ?? {}) as Record<string, unknown>;
    const event = readEvent(sent?.kind, Number(sent?.t) || Date.now(), payload);
    if (event) listener.recorded(event);
  };

  const goOnStepping = (slot: string) => {
    lastSlot = slot;
    if (stepping?.wish !== wanted || slot === stepping?.slot) stepping = null;
    stepping?.tell();
  };
  const stepAnew = ({ slot, isLast }: Record<string, unknown>) => {
    if (stepping?.wish !== wanted || slot !== stepping?.slot) return;
    // The way back leads to what was typed here, unless the one forward would be lost with it.
    void load(stepping.url, isLast === true);
  };
  const endStep = () => {
    stepping = null;
  };
  frame.addEventListener("load", endStep);

  const receive = ({ source, origin, data }: MessageEvent) => {
    // Any frame of the window can send messages, canvases of answers among them.
    if (source !== frame.contentWindow || !data?.__twdevtools) return;
    begun.resolve();
    const payload = (data.payload ?? {}) as Record<string, unknown>;
    if (data.kind === "page") {
      if (isHidden) tellHidden();
      const slot = textOf(payload.slot);
      if (slot !== lastSlot) goOnStepping(slot);
      void showPage(textOf(payload.url), textOf(payload.title), slot, origin);
    } else if (data.kind === "leaving") listener.leaving();
    else if (data.kind === "arrived") returnKeys();
    else if (data.kind === "barred") stepAnew(payload);
    else if (data.kind === "kept") listener.kept(textOf(payload.url));
    else if (data.kind === "visit") listener.visit(textOf(payload.url));
    else if (data.kind === "result") {
      const call = calls.get(Number(payload.id));
      if (payload.error === undefined) call?.resolve(payload.value);
      else call?.reject(new Error(textOf(payload.error)));
    } else for (const record of Array.isArray(payload.records) ? payload.records : [data]) recordOf(record);
  };
  window.addEventListener("message", receive);
  document.addEventListener("focusin", noteKeys);

  const tellScript = (script: string, id: number) =>
    frame.contentWindow?.postMessage({ __twrun: script, id }, "*");

  async function run(script: string, id = ++lastCall, patience = wait(ANSWER_MS)): Promise<unknown> {
    const call = Promise.withResolvers<unknown>();
    calls.set(id, call);
    void patience.then(() => call.reject(new Error("The page doesn't answer.")));
    tellScript(script, id);
    return call.promise.finally(() => calls.delete(id));
  }

  async function load(url: string, isStep = false): Promise<void> {
    const wish = {};
    wanted = wish;
    try {
      const address = await framedPageUrl(url);
      await firstPage;
      if (wanted !== wish) return;
      firstPage ??= Promise.race([begun.promise, wait(FIRST_PAGE_MS)]);
      if (!frame.contentWindow) return;
      limitFrame(frame, url, address);
      if (isStep) frame.contentWindow.location.href = address;
      // Without an entry in the window's own history.
      else frame.contentWindow.location.replace(address);
    } catch (error) {
      if (wanted === wish) listener.refused(messageOf(error));
    }
  }

  return {
    load,
    visit: (url) => void load(url, true),
    reload(url, mayLeave) {
      const before = wanted;
      // Whoever has lost patience with a busy page may be on the way to another one by now.
      const isMeant = () => wanted === before;
      run("0")
        // The page answers before it goes, as the user may be asked first.
        .then(() => isMeant() && run("setTimeout(() => location.reload())"))
        .catch(async () => {
          if (isMeant() && (await mayLeave()) && isMeant()) void load(url);
        });
    },
    async step(url, slot) {
      const wish = {};
      wanted = wish;
      const address = await framedPageUrl(url).catch(() => "");
      limitFrame(frame, url, address);
      const id = ++lastCall;
      const script = () => traverse(slot, address);
      stepping = { wish, url, slot, tell: () => tellScript(script(), id) };
      const kept = await run(script(), id).catch(() => null);
      if (kept === null && wanted === wish) await load(url);
      return kept === true;
    },
    async holds(slot) {
      const script = `navigation.entries().some(({ key, sameDocument }) => sameDocument && key === ${JSON.stringify(slot)})`;
      return (await run(script, ++lastCall, wait(STEP_MS)).catch(() => false)) === true;
    },
    run,
    dispose() {
      visibility.disconnect();
      frame.removeEventListener("load", endStep);
      window.removeEventListener("message", receive);
      document.removeEventListener("focusin", noteKeys);
    },
  };
}
