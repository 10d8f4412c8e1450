/**
 * A page in a frame: the recorder in it tells where it is and what goes wrong, and runs scripts for the application.
 */
import { isFocusLost } from "../../app/lostFocus.ts";
import { framedHostLabel } from "../../lib/framedPage.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { answerWithin, wait } from "../../lib/wait.ts";
import {
  arePagesPrepared,
  type DevtoolsEvent,
  framedPageUrl,
  keepPages,
} from "../../services/browser/index.ts";
import { isDesktopApp } from "../../services/desktopBridge.ts";

interface PageListener {
  /** The page is at this address, or has a new title. `slot` names the place in the browser's own history. */
  shown(url: string, title: string, slot: string): void;
  leaving(): void;
  /** There will be no page, and why. */
  refused(reason: string): void;
  /** The user followed a link to another site. */
  visit(url: string): void;
  recorded(event: DevtoolsEvent): void;
}

export interface PageFrame {
  load(url: string): void;
  /** As `load`, but a step of the user's: the way back leads to what was typed into the page before. */
  visit(url: string): void;
  /** A page that is alive keeps its place; any other one is loaded from this address. */
  reload(url: string): void;
  /**
   * Leads back or forward to a place in the browser's own history, where the page may still run and keeps what was
   * typed, or loads it anew. Resolves with whether the frame has kept its document.
   */
  step(url: string, slot: string): Promise<boolean>;
  /** The script's last value. Rejects when it fails, or when the page doesn't answer. */
  run(script: string): Promise<unknown>;
  /**
   * Resolves with whether the page has gone. It may ask the user first. When it is too busy to, `mayDrop` does so in its
   * place, until the signal tells that it can.
   */
  leave(mayDrop: (canAsk: AbortSignal) => Promise<boolean>): Promise<boolean>;
  /** Whether the page would ask the user before it goes. Rejects when it is too busy to tell. */
  wouldAsk(): Promise<boolean>;
  dispose(): void;
}

const STEP_MS = 1000;

/**
 * Runs in the page. Its place may hold another one by now. All frames share one history: the browser refuses a step
 * that would move others as well, or forgets it without a word. It may also list the current place twice, which only
 * the key tells. Once the user has refused a step, it does nothing at the next one to the same place but answer with the
 * same promise: that one has to be taken in the older way, which counts from where the page is about to go.
 */
const traverse = (slot: string, address: string, hasStayed: boolean) => `(() => {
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
  window.addEventListener("beforeunload", heard, { once: true });
  const { committed, finished } = navigation.traverseTo(entry.key);
  committed.catch(({ name }) => name === "SecurityError" && giveUp());
  finished.catch(() => {});
  if (${hasStayed} && committed.isKnown) history.go(entry.index - currentEntry.index);
  committed.isKnown = true;
  return entry.sameDocument;
})()`;

/** Runs in the page. As in the browser, one that the user has only looked at has no say, but the frames in it have. */
const ASK_PAGE = `(function wouldAsk(page) {
  try {
    const event = page.document.createEvent("BeforeUnloadEvent");
    event.initEvent("beforeunload", false, true);
    const isRefused = !page.dispatchEvent(event) || event.returnValue !== "";
    if (isRefused && page.navigator.userActivation.hasBeenActive) return true;
    return Array.from({ length: page.length }, (_, index) => page[index]).some(wouldAsk);
  } catch {
    return false;
  }
})(window)`;

const ANSWER_MS = 5000;
const HEARD_MS = 200;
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
  let shownAt: URL | null = null;
  /** While the first page is just about to come, the browser forgets where else the frame is sent. */
  let firstPage: Promise<unknown> | null = null;
  const begun = Promise.withResolvers<void>();
  let lastTold = 0;
  let lastShown = 0;
  /** A page that is just going doesn't hear of a step, or can't take it any more: the next one is told again. */
  let stepping: { wish: object; url: string; slot: string; tell(): void } | null = null;
  let lastSlot = "";
  /** The page was told to go elsewhere, and nothing has come of it. */
  let hasStayed = false;
  /** Tells whoever waits for the page to go that it stays: what they had in mind must not happen later. */
  let stay = () => {};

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
    hasStayed = false;
    if (stepping?.wish !== wanted || slot === stepping?.slot) stepping = null;
    stepping?.tell();
  };
  const stepAnew = ({ slot, isLast }: Record<string, unknown>) => {
    if (stepping?.wish !== wanted || slot !== stepping?.slot) return;
    // The way back leads to what was typed here, unless the one forward would be lost with it.
    void load(stepping.url, isLast === true);
  };
  const endStep = ({ isTrusted }: Event) => {
    // The shell's own word, as the browser says nothing when the frame keeps its page.
    hasStayed = !isTrusted;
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
      shownAt = URL.parse(address);
      if (!frame.contentWindow) return;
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
    reload(url) {
      const before = wanted;
      // Whoever has lost patience with a busy page may be on the way to another one by now.
      const isMeant = () => wanted === before;
      run("0")
        // It answers before it goes, as it may ask the user first.
        .then(() => isMeant() && run("setTimeout(() => location.reload())"))
        .catch(() => {
          if (isMeant()) void load(url);
        });
    },
    async step(url, slot) {
      const wish = {};
      wanted = wish;
      const address = await framedPageUrl(url).catch(() => "");
      const id = ++lastCall;
      const script = () => traverse(slot, address, hasStayed);
      stepping = { wish, url, slot, tell: () => tellScript(script(), id) };
      const kept = await run(script(), id).catch(() => null);
      if (kept === null && wanted === wish) await load(url);
      return kept === true;
    },
    run,
    leave(mayDrop) {
      stay();
      const { promise: end, resolve } = Promise.withResolvers<boolean>();
      stay = () => resolve(false);
      wanted = null;
      let isHeard = false;
      const question = new AbortController();
      const hear = () => run("0", ++lastCall, end);
      const answer = hear()
        .then(
          () => {
            isHeard = true;
          },
          () => {},
        )
        .finally(() => question.abort());
      const go = () => frame.contentWindow?.location.replace("about:blank");
      // While it asks the user it is silent, too: it has to hear the question above before.
      void answerWithin(HEARD_MS, answer, undefined).then(go);
      // In a plain browser it is the only one to tell that it stays.
      if (!isDesktopApp())
        void answer
          .then(() => wait(STEP_MS))
          .then(hear)
          .then(stay, () => {});
      const follow = ({ isTrusted }: Event) => {
        // Only a page of the window's own can be looked into.
        if (!wanted && frame.contentDocument) resolve(true);
        // The shell's own word, as the browser says nothing when the frame keeps its page.
        else if (wanted || !isTrusted) resolve(false);
        // One that was just about to be shown takes precedence over the way out.
        else if (!isHeard) go();
      };
      frame.addEventListener("load", follow);
      void wait(ANSWER_MS).then(async () => {
        if (isHeard) return;
        if (!question.signal.aborted) {
          const mayGo = await mayDrop(question.signal);
          if (question.signal.aborted) return;
          if (!mayGo) await keepPages();
          resolve(mayGo);
        }
        // Its script runs on without it as long as the host has other pages, which it holds up.
        if ((await end) && shownAt) void arePagesPrepared(shownAt);
      });
      return end.finally(() => frame.removeEventListener("load", follow));
    },
    // Only a page of the window's own can be looked into, such as the empty one at the beginning.
    wouldAsk: async () => !frame.contentDocument && (await run(ASK_PAGE)) === true,
    dispose() {
      stay();
      visibility.disconnect();
      frame.removeEventListener("load", endStep);
      window.removeEventListener("message", receive);
      document.removeEventListener("focusin", noteKeys);
    },
  };
}
