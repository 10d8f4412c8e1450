/**
 * Web pages that stand in frames of a window and yet work as in a browser of their own: under their own address,
 * signed in, whatever they say about frames. To the browser the window's own page is what the user visits, and
 * everything in a frame of it belongs to strangers.
 */
import { createHash } from "node:crypto";
import type { Protocol } from "puppeteer-core";
import { getDomain } from "tldts";
import { FRAMED_PAGE_HEADER, framedHostLabel } from "../../../src/lib/framedPage.ts";
import { holdersNamedIn, isNamedBy, policyInPane } from "../../../src/lib/framedPolicy.ts";
import { failurePage, frameRecorder } from "../../../src/lib/pageRecorder.ts";
import { answerWithin } from "../../../src/lib/wait.ts";
import { isLoopback } from "../../security.ts";
import type { CDPSession } from "./browser.ts";
import type { Companion } from "./companion.ts";
import { createFormRules } from "./formRules.ts";
import { agreementTo, keptReply } from "./keptHere.ts";
import { APP_ORIGIN, BLOCKING_PATH, schemeOf } from "./origins.ts";
import { createPageCookies } from "./pageCookies.ts";
import { askPage, type UnsavedPage } from "./unsavedPages.ts";

type Paused = Protocol.Fetch.RequestPausedEvent;
type ExtraInfo = Protocol.Network.ResponseReceivedExtraInfoEvent;
interface ShownFrame {
  parent: string;
  url: string;
  /** What has answered and isn't shown yet. */
  nextUrl?: string;
  isLeaving?: boolean;
  isRepeating?: boolean;
  /** The frame's next page is asked for and may be slow to come. */
  isWaiting?: boolean;
  /** Somebody has typed into the page that the window holds there, or into a frame of it. */
  isTyped?: boolean;
  /** The page didn't answer when it was last asked. */
  isStuck?: boolean;
}
type Answer = { method: "Fetch.failRequest" | "Fetch.fulfillRequest"; params: object };

export interface WebPages {
  /** Follows the frames in a page or frame, such as the window's own. */
  watch(session: CDPSession, frameId: string, isWindow: boolean): void;
  /** A page is about to be shown in a frame of this window's page. Rejects where the browser is too old for it. */
  prepare(session: CDPSession): Promise<void>;
  /** Ends scripts that keep all pages of this host from loading: a loop without end, as a developer's page may have. */
  endStuck(hostname: string): Promise<void>;
  /** Notes it for the case that the page can't be asked. */
  typedInto(frameId: string): void;
  /** The pages in this frame that hold what the user would lose, or in all frames of the window. */
  unsaved(frameId: string): Promise<UnsavedPage[]>;
  /** Looks at a reply before the page gets it; answers what it gets instead. `readBody`: in Base64. */
  answerFor(paused: Paused, readBody: () => Promise<string>): Promise<Answer | null>;
  /** Looks at a page's request before it goes; answers what is done with it instead. */
  answerRequest(paused: Paused): Promise<Answer | null>;
  /** Whether a new window belongs to a page in a frame; it may then stay. */
  mayOpen(target: Protocol.Target.TargetInfo): boolean;
  /** Whether a page in a frame has opened this window. */
  hasOpened(targetId: string): boolean;
  /** The windows that pages in this one have opened, and those in turn. */
  openedFrom(topFrame: string): string[];
  /** The window's own frame, in whose page this one stands. */
  topFrameOf(frameId: string): string | undefined;
  /** The frame in the window's own page that holds this one. */
  heldFrameOf(frameId: string): string | undefined;
  /** The page in that frame: the same object for as long as it is shown. */
  pageOf(frameId: string): object | undefined;
  /** Whether this site's page is shown in the frame, or about to be. One that has gone may still ask something. */
  isAt(frameId: string, host: string): boolean;
  /** Whether a page in a frame is about to give way to another one. */
  isLeaving(frameId: string): boolean;
  /** Whether it does so by loading once more what it has shown. */
  isRepeating(frameId: string): boolean;
  /** Notes that the frame's page doesn't give way after all. */
  stay(frameId: string): void;
  closed(targetId: string): void;
}

/** Put into every frame; it finds out by itself whether it is needed there. */
export const PAGE_RECORDER = frameRecorder([APP_ORIGIN]);

const isWebPage = (url: string) => /^https?:/.test(url) && schemeOf(url) === null;
const siteOf = (url: string) => {
  const { hostname } = new URL(url);
  return getDomain(hostname) ?? hostname;
};
const headersNamed = (name: string, { responseHeaders = [] }: Paused) =>
  responseHeaders.flatMap((header) => (header.name.toLowerCase() === name ? [header.value] : []));

const redirectTo = (url: string): Answer => ({
  method: "Fetch.fulfillRequest",
  params: { responseCode: 307, responseHeaders: [{ name: "location", value: url }] },
});

const isHtml = (paused: Paused) =>
  headersNamed("content-type", paused).some((type) => /^\s*text\/html\b/i.test(type));

/** Whether the site itself forbids that these pages hold this one. */
function refusesToBeHeld(paused: Paused, holders: readonly string[]): boolean {
  const own = new URL(paused.request.url).origin;
  const foreign = holders.map((holder) => new URL(holder)).filter(({ origin }) => origin !== own);
  const named = headersNamed("content-security-policy", paused).flatMap(holdersNamedIn);
  if (named.length === 0) return foreign.length > 0 && headersNamed("x-frame-options", paused).length > 0;
  return foreign.some((holder) => !named.every((sources) => sources.some((one) => isNamedBy(one, holder))));
}

/** What is shown once all of it has come. The browser plays or downloads other replies meanwhile. */
const SHOWN =
  /^\s*(text\/(html|plain|css|javascript|xml)|image\/|application\/([\w.-]+\+)?(json|xml|javascript))\b/i;

/**
 * The reply as a page in the pane gets it. The browser judges only whole replies of ours by their changed headers. null:
 * nothing has to change.
 */
async function replyInPane(paused: Paused, readBody: () => Promise<string>): Promise<Answer | null> {
  const { responseHeaders = [], responseStatusCode: responseCode = 0 } = paused;
  const isShown = headersNamed("content-type", paused).some((type) => SHOWN.test(type));
  const isDownload = headersNamed("content-disposition", paused).some((way) => /^\s*attachment/i.test(way));
  if (!isShown || isDownload || responseCode < 200 || (responseCode >= 300 && responseCode < 400))
    return null;
  const address = new URL(BLOCKING_PATH, paused.request.url).href;
  const framed = responseHeaders.flatMap(({ name, value }) => {
    if (/^x-frame-options$/i.test(name)) return [];
    return {
      name,
      value: /^content-security-policy$/i.test(name) ? policyInPane(value, { address }) : value,
    };
  });
  framed.push(...agreementTo(paused.request.headers));
  if (
    framed.length === responseHeaders.length &&
    framed.every((one, i) => one.value === responseHeaders[i]?.value)
  )
    return null;
  // The body comes unpacked.
  const sent = framed.filter(
    ({ name }) => !/^(content-(encoding|length)|transfer-encoding|set-cookie)$/i.test(name),
  );
  const params = { responseCode, responseHeaders: sent, body: await readBody() };
  return { method: "Fetch.fulfillRequest", params };
}

/** The browser shows no PDF in a frame with restricted rights, and says nothing: it downloads it instead. */
async function pdfInPane(paused: Paused, readBody: () => Promise<string>): Promise<Answer | null> {
  const { responseHeaders = [], responseStatusCode: responseCode = 0 } = paused;
  const [way = ""] = headersNamed("content-disposition", paused);
  const isPdf = headersNamed("content-type", paused).some((type) => /^\s*application\/pdf\b/i.test(type));
  if (!isPdf || responseCode !== 200 || /^\s*attachment/i.test(way)) return null;
  const sent = responseHeaders.filter(({ name }) => /^content-type$/i.test(name));
  // With the name that the site has given it.
  sent.push({ name: "content-disposition", value: way.replace(/^[^;]*/, "attachment") });
  const params = { responseCode, responseHeaders: sent, body: await readBody() };
  return { method: "Fetch.fulfillRequest", params };
}

/** Replies are looked at a moment after what they hold of cookies was told. */
const EXTRA_PATIENCE_MS = 50;
const KEPT_EXTRAS = 500;
/** A page that says nothing for so long is stuck. */
const ANSWER_MS = 5000;

const hearFrom = (session: CDPSession): Promise<boolean> =>
  session.send("Runtime.evaluate", { expression: "0" }).then(
    () => true,
    () => true,
  );

export function createWebPages(browser: CDPSession, companion: Promise<Companion>): WebPages {
  const rules = companion.then(setRules);
  rules.catch((error: unknown) => console.error("[pages] Web pages can't be shown as they are:", error));
  /** Frames by their id, with the frame around each and what they show. */
  const frames = new Map<string, ShownFrame>();
  const topFrames = new Set<string>();
  let windowSession: CDPSession | undefined;
  /** Sessions of frames with a process of their own, which those of one host share. */
  const sessions = new Map<string, CDPSession>();
  /** Windows that pages have opened, with the frame of the window that holds these pages. */
  const popups = new Map<string, string>();
  const extras = new Map<string, ExtraInfo>();
  const waiting = new Map<string, () => void>();
  /** Documents whose reply has begun. */
  const begun = new Set<string>();
  const formRules = createFormRules(companion);
  const cookies = createPageCookies(browser);

  // A crashed target never answers again. Its next page brings a session of its own.
  browser.on("Target.targetCrashed", ({ targetId }) => sessions.delete(targetId));

  const enable = (session: CDPSession) =>
    session.send("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 0 });

  /** The web pages around a frame, up to the one that the window holds. A frame without an address belongs to them. */
  function holdersOf({ parent }: { parent: string }): string[] {
    const frame = topFrames.has(parent) ? undefined : frames.get(parent);
    return frame ? [...(isWebPage(frame.url) ? [frame.url] : []), ...holdersOf(frame)] : [];
  }

  function heldFrameOf(frameId: string): string | undefined {
    const frame = frames.get(frameId);
    return frame && !topFrames.has(frame.parent) ? heldFrameOf(frame.parent) : frame && frameId;
  }
  const pageOf = (frameId: string) => frames.get(heldFrameOf(frameId) ?? "");

  function isAt(frameId: string, host: string): boolean {
    const frame = frames.get(frameId);
    if (!frame) return false;
    const addresses = [frame.url, frame.nextUrl ?? ""].filter(isWebPage);
    if (addresses.length > 0)
      return host === "" || addresses.some((address) => new URL(address).host === host);
    // Without an address it belongs to the page around it.
    return topFrames.has(frame.parent) || isAt(frame.parent, host);
  }

  function isLeaving(frameId: string): boolean {
    const frame = frames.get(frameId);
    return frame !== undefined && (frame.isLeaving || isLeaving(frame.parent));
  }

  function stay(frameId: string): void {
    const frame = frames.get(frameId);
    if (!frame) return;
    frame.isLeaving = false;
    frame.isWaiting = false;
    stay(frame.parent);
  }

  async function endStuck(hostname = ""): Promise<void> {
    const ending = [...sessions].map(async ([frameId, session]) => {
      const frame = frames.get(frameId);
      if (URL.parse(frame?.url ?? "")?.hostname !== hostname) return;
      const ended = answerWithin(ANSWER_MS, hearFrom(session), false).then(async (yes) => {
        if (!yes) await session.send("Runtime.terminateExecution").catch(() => {});
      });
      // The browser keeps back meanwhile what such a frame is told: its silence means nothing.
      if (!frame?.isWaiting) await ended;
    });
    await Promise.all(ending);
  }

  /** What the pane shows under another name has that one in the windows of its pages, too: they talk to each other. */
  function addressInPane(url: string): string | null {
    const { origin, pathname, search } = new URL(url);
    const name = `${framedHostLabel(createHash("sha256").update(origin).digest("hex"))}.localhost`;
    const shown = [...frames.values()]
      .map((frame) => URL.parse(frame.url))
      .find((one) => one?.hostname === name);
    return shown ? shown.origin + pathname + search : null;
  }

  async function extraOf(id = ""): Promise<ExtraInfo | undefined> {
    if (!extras.has(id))
      await new Promise<void>((resolve) => {
        waiting.set(id, resolve);
        setTimeout(resolve, EXTRA_PATIENCE_MS);
      });
    waiting.delete(id);
    const extra = extras.get(id);
    extras.delete(id);
    return extra;
  }

  return {
    watch(session, frameId, isWindow) {
      if (isWindow) {
        topFrames.add(frameId);
        windowSession = session;
      } else sessions.set(frameId, session);
      session.on("Page.frameAttached", ({ frameId, parentFrameId }) => {
        const known = frames.get(frameId);
        // A page that gives way to one in another process is told of once more, and is still the same.
        if (known) known.parent = parentFrameId;
        else frames.set(frameId, { parent: parentFrameId, url: "" });
      });
      const leave = ({ frameId }: { frameId: string }) => {
        const frame = frames.get(frameId);
        if (frame) frame.isLeaving = true;
      };
      session.on("Page.frameRequestedNavigation", leave);
      session.on("Page.frameStartedNavigating", ({ frameId, navigationType, url }) => {
        leave({ frameId });
        const frame = frames.get(frameId);
        if (!frame) return;
        frame.isRepeating = /^(reload|restore|history)/.test(navigationType);
        frame.isWaiting = isWebPage(url);
      });
      // This also comes without a new page: after a step within the present one, or a link to a mail address.
      session.on("Page.frameStoppedLoading", ({ frameId }) => {
        const frame = frames.get(frameId);
        if (frame) Object.assign(frame, { isLeaving: false, isWaiting: false });
      });
      session.on("Page.frameNavigated", ({ frame }) => {
        if (frame.parentId) frames.set(frame.id, { parent: frame.parentId, url: frame.url });
      });
      session.on("Page.frameDetached", ({ frameId, reason }) => {
        if (reason !== "remove") return;
        const frame = frames.get(frameId);
        frames.delete(frameId);
        sessions.delete(frameId);
        // A stuck page's script runs on without the frame, and holds up the host's other pages.
        if (frame?.isStuck) void endStuck(URL.parse(frame.url)?.hostname);
      });
      session.on("Network.responseReceivedExtraInfo", (extra) => {
        extras.set(extra.requestId, extra);
        const [oldest] = extras.keys();
        if (extras.size > KEPT_EXTRAS && oldest) extras.delete(oldest);
        waiting.get(extra.requestId)?.();
      });
      if (!isWindow) enable(session).catch(() => {});
    },
    async prepare(session) {
      await Promise.all([rules, enable(session)]);
    },
    endStuck,
    typedInto(frameId) {
      const page = pageOf(frameId);
      if (page) page.isTyped = true;
    },
    async unsaved(frameId) {
      const asked = [...sessions].map(async ([id, session]): Promise<UnsavedPage[]> => {
        const page = pageOf(id);
        // Whoever is on the way out was asked before, and its silence means nothing.
        if (!page || page.isWaiting || !(frameId === page.parent || frameId === heldFrameOf(id))) return [];
        const title = await askPage(session);
        page.isStuck = title === null;
        if (title !== null) return title ? [{ title, isStuck: false }] : [];
        return page.isTyped ? [{ title: URL.parse(page.url)?.host ?? "", isStuck: true }] : [];
      });
      return (await Promise.all(asked)).flat();
    },
    async answerFor(paused, readBody) {
      const { requestId, frameId, networkId, request, resourceType, responseErrorReason } = paused;
      const isDocument = resourceType === "Document";
      await formRules.end(networkId ?? "");
      if (popups.has(frameId)) {
        if (isDocument) await cookies.share();
        return null;
      }
      if (topFrames.has(frameId)) return null;
      const frame = frames.get(frameId);
      // A service worker belongs to no frame, and gives its pages what it has loaded. By whom they are held isn't known then,
      // so only a developer's own server is taken for one that the pane holds.
      if (!frame)
        return isLoopback(new URL(request.url)) && isHtml(paused) ? replyInPane(paused, readBody) : null;
      if (!isWebPage(isDocument ? request.url : frame.url)) return null;
      const isHeldByWindow = topFrames.has(frame.parent);
      if (responseErrorReason) {
        // A page or download that breaks off has had its reply; the browser crashes at another one.
        const hasReply = begun.delete(requestId);
        if (!isDocument || !isHeldByWindow || hasReply || responseErrorReason === "Aborted") return null;
        return { method: "Fetch.fulfillRequest", params: failureReply(request, responseErrorReason) };
      }
      if (isDocument) {
        begun.add(requestId);
        frame.nextUrl = request.url;
      }
      const isOwnSite = isDocument || siteOf(request.url) === siteOf(frame.url);
      if (!isOwnSite) return null;
      if (isDocument && refusesToBeHeld(paused, holdersOf(frame)))
        return { method: "Fetch.failRequest", params: { errorReason: "BlockedByResponse" } };
      const extra = await extraOf(networkId);
      // Nobody sees where a form leads that is sent within a page: it mustn't sign the user in as somebody else.
      const isHiddenForm = isDocument && !isHeldByWindow && request.method !== "GET";
      if (extra && !isHiddenForm) await cookies.keep(extra);
      if (!isDocument) return null;
      return (isHeldByWindow && (await pdfInPane(paused, readBody))) || replyInPane(paused, readBody);
    },
    async answerRequest({ frameId, networkId = "", request: { url, method, headers } }) {
      const address = popups.has(frameId) && isWebPage(url) ? addressInPane(url) : null;
      if (address) return redirectTo(address);
      const kept = isWebPage(url) && keptReply(url, headers);
      if (kept) return { method: "Fetch.fulfillRequest", params: kept };
      const session = sessions.get(frameId) ?? windowSession;
      if (method === "GET" || !isWebPage(url) || !session || formRules.has(networkId)) return null;
      const { Origin: origin = "" } = headers;
      if (isWebPage(origin) && siteOf(origin) === siteOf(url)) return null;
      const leadsUser = popups.has(frameId) || topFrames.has(frames.get(frameId)?.parent ?? "");
      const open = await cookies.openTo(url, leadsUser, session);
      if (open.length === 0) return null;
      await formRules.add(networkId, url, open);
      // Rules hold for requests that begin later: it begins once more, with the same body.
      return redirectTo(url);
    },
    mayOpen({ targetId, openerFrameId = "", openerId = "" }) {
      const isPage = isWebPage(frames.get(openerFrameId)?.url ?? "");
      const topFrame = isPage ? pageOf(openerFrameId)?.parent : popups.get(openerId);
      if (topFrame) popups.set(targetId, topFrame);
      return popups.has(targetId);
    },
    hasOpened: (targetId) => popups.has(targetId),
    openedFrom: (topFrame) => [...popups].flatMap(([id, from]) => (from === topFrame ? id : [])),
    topFrameOf: (frameId) => pageOf(frameId)?.parent,
    pageOf,
    isAt,
    isLeaving,
    heldFrameOf,
    isRepeating: (frameId) => frames.get(frameId)?.isRepeating ?? false,
    stay,
    closed(targetId) {
      if (popups.delete(targetId)) void cookies.share().catch(() => {});
    },
  };
}

/** In place of the browser's own words, which lead nowhere. */
function failureReply(
  { url: address, headers }: Protocol.Network.Request,
  reason: string,
): Protocol.Fetch.FulfillRequestRequest | object {
  const url = new URL(address);
  const payload = { method: "GET", status: 0, url: address, error: reason };
  const message = JSON.stringify({ __twdevtools: true, kind: "network", payload }).replaceAll("<", "\\u003c");
  const page = `${failurePage(url.host, reason, isLoopback(url))}<script>parent.postMessage(${message}, "*")</script>`;
  return {
    responseCode: 502,
    responseHeaders: [{ name: "content-type", value: "text/html; charset=utf-8" }, ...agreementTo(headers)],
    body: Buffer.from(page).toString("base64"),
  };
}

const COOKIES = {
  type: "modifyHeaders",
  requestHeaders: [{ header: "cookie", operation: "remove" }],
  responseHeaders: [{ header: "set-cookie", operation: "remove" }],
};
const OURS = ["tarnwick.localhost"];
const NAVIGATIONS = ["main_frame", "sub_frame"];
const PARTS = [
  "stylesheet",
  "script",
  "image",
  "font",
  "object",
  "xmlhttprequest",
  "ping",
  "media",
  "websocket",
  "other",
];

/**
 * Cookies are open to frames here. So what the browser would keep from other sites by itself is kept from them by
 * these rules: they get cookies only when they lead the user to the site.
 */
async function setRules(companion: Companion): Promise<void> {
  const rules = [
    {
      condition: { domainType: "thirdParty", resourceTypes: PARTS },
      action: COOKIES,
    },
    {
      condition: {
        domainType: "thirdParty",
        resourceTypes: NAVIGATIONS,
        excludedRequestMethods: ["get"],
      },
      action: { ...COOKIES, responseHeaders: undefined },
    },
    // A page and the window that it opens stay together by asking for the same policy. The browser goes by the page around
    // the opener instead, which has none, and would part them.
    {
      condition: { domainType: "firstParty", resourceTypes: ["main_frame"] },
      action: {
        type: "modifyHeaders",
        responseHeaders: [{ header: "cross-origin-opener-policy", operation: "remove" }],
      },
    },
    // The services of the application answer no web page.
    {
      condition: {
        excludedInitiatorDomains: OURS,
        requestDomains: ["localhost", "127.0.0.1", "[::1]"],
        resourceTypes: [...NAVIGATIONS, ...PARTS],
      },
      action: {
        type: "modifyHeaders",
        requestHeaders: [{ header: FRAMED_PAGE_HEADER, operation: "set", value: "page" }],
      },
    },
  ];
  await companion.call("declarativeNetRequest.updateSessionRules", {
    addRules: rules.map((rule, index) => ({ id: index + 1, ...rule })),
  });
  await companion.call("privacy.websites.thirdPartyCookiesAllowed.set", { value: true });
}
