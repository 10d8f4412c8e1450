/** Everything that the browser loads passes here: pages of our own are served, others only looked at. */
import { STATUS_CODES } from "node:http";
import type { Protocol } from "puppeteer-core";
import type { HeaderList, Platform, SchemeResponse } from "../types.ts";
import type { CDPSession } from "./browser.ts";
import {
  BLOCKING_PATH,
  type ProductScheme,
  schemeOf,
  toBrowserOrigin,
  toBrowserPolicy,
  toProductUrl,
} from "./origins.ts";
import type { PageQuestion } from "./pageDialogs.ts";
import type { BlockingAnswer, BlockingCall } from "./pageScript.ts";
import type { WebPages } from "./webPages.ts";

type Paused = Protocol.Fetch.RequestPausedEvent;
type SchemeHandler = Parameters<Platform["serveScheme"]>[1];
type HeaderRewriter = Parameters<Platform["rewriteResponseHeaders"]>[0];

/** What the network needs to know of the window in whose page or frame a request began. */
export interface RequestingWindow {
  /** Answers whether the page may go there; asked for navigations of the whole window. */
  mayNavigate(url: string): Promise<boolean>;
  answerBlocking(call: BlockingCall): Promise<BlockingAnswer>;
  /** Answers whether a form may go to this host; asked when the page in this frame was the answer to it before. */
  maySendAgain(frameId: string, host: string): Promise<boolean>;
  /** For a web page in this frame. */
  askFor(frameId: string, host: string, question: PageQuestion): Promise<unknown>;
  embeddedViews: boolean;
}

export interface Network {
  serve(scheme: ProductScheme, handler: SchemeHandler): void;
  setRewriter(rewrite: HeaderRewriter): void;
  sendSchemeTo(origins: string[]): void;
  connect(
    session: CDPSession,
    pages: WebPages,
    ownerOf: (frameId: string) => RequestingWindow | null,
  ): Promise<void>;
}

const isNamed = (name: string) => (header: { name: string }) => header.name.toLowerCase() === name;

/** Embedded views are frames here, which the page's policy doesn't list. */
const withEmbeddedViews = (policy: string) => policy.replace(/frame-src [^;]*/, "$& http: https:");

export function createNetwork(): Network {
  const schemes = new Map<ProductScheme, SchemeHandler>();
  let rewriter: HeaderRewriter = ({ headers }) => headers;
  let knowScheme: string[] = [];
  /** Frames of registered pages. They stay with those: an address to go to could carry away what a page knows. */
  const artifactFrames = new Set<string>();

  /** The product writes its own schemes in headers too. */
  function rewrite(url: string, headers: Protocol.Fetch.HeaderEntry[], owner: RequestingWindow | null) {
    const mainFrame = owner !== null;
    const list: HeaderList = headers.map(({ name, value }) => [name, value]);
    const rewritten = rewriter({ url: toProductUrl(url), mainFrame, headers: list });
    return rewritten.map(([name, value]) => {
      if (name.toLowerCase() === "access-control-allow-origin")
        return { name, value: toBrowserOrigin(value) };
      if (!owner || name.toLowerCase() !== "content-security-policy") return { name, value };
      const policy = toBrowserPolicy(value);
      return { name, value: owner.embeddedViews ? withEmbeddedViews(policy) : policy };
    });
  }

  async function serve(paused: Paused, scheme: ProductScheme, owner: RequestingWindow | null) {
    const { url } = paused.request;
    let response: SchemeResponse | null = null;
    try {
      response = (await schemes.get(scheme)?.(toProductUrl(url))) ?? null;
    } catch (error) {
      console.error(`[pages] ${url}:`, error);
    }
    if (!response) return { method: "Fetch.failRequest", params: { errorReason: "Failed" } } as const;
    const headers = Object.entries(response.headers).map(([name, value]) => ({ name, value }));
    const isDocument = paused.resourceType === "Document";
    return {
      method: "Fetch.fulfillRequest",
      params: {
        responseCode: response.status,
        responseHeaders: rewrite(url, headers, isDocument ? owner : null),
        body: Buffer.from(response.body).toString("base64"),
      },
    } as const;
  }

  async function answerBlocking<T>(paused: Paused, answerTo: (call: T) => Promise<unknown>) {
    const bytes = (paused.request.postDataEntries ?? []).map(({ bytes = "" }) =>
      Buffer.from(bytes, "base64"),
    );
    const answer = await answerTo(JSON.parse(Buffer.concat(bytes).toString()));
    return {
      method: "Fetch.fulfillRequest",
      params: { responseCode: 200, body: Buffer.from(JSON.stringify(answer)).toString("base64") },
    } as const;
  }

  async function decideRequest(
    paused: Paused,
    owner: RequestingWindow | null,
    holder: RequestingWindow | null,
    isOthers: boolean,
  ) {
    const { url, method } = paused.request;
    const abort = { method: "Fetch.failRequest", params: { errorReason: "Aborted" } } as const;
    const { pathname, origin, host } = new URL(url);
    // A foreign page can post to this address too, but not under the name of the origin.
    if (pathname === BLOCKING_PATH && method === "POST" && paused.request.headers.Origin === origin) {
      if (owner) return answerBlocking(paused, owner.answerBlocking);
      if (holder)
        return answerBlocking(paused, async (question: PageQuestion) => ({
          answer: await holder.askFor(paused.frameId, host, question),
        }));
    }
    if (owner) {
      if (paused.resourceType === "Document" && !(await owner.mayNavigate(url))) return abort;
    }
    if (holder && paused.resourceType === "Document" && method === "POST") {
      if (!(await holder.maySendAgain(paused.frameId, host))) return abort;
    }
    const scheme = schemeOf(url);
    if (paused.resourceType === "Document") {
      // In a frame or window of somebody's page the application would act for that page.
      if (scheme === "app" && isOthers)
        return { method: "Fetch.failRequest", params: { errorReason: "BlockedByClient" } } as const;
      // A page fetched in advance belongs to no frame, and nobody has asked for it.
      const isInAdvance = "Sec-Purpose" in paused.request.headers;
      if (scheme === "artifact") artifactFrames.add(paused.frameId);
      else if (isInAdvance || artifactFrames.has(paused.frameId)) {
        return { method: "Fetch.failRequest", params: { errorReason: "BlockedByClient" } } as const;
      }
    }
    if (scheme) return serve(paused, scheme, owner);
    if (knowScheme.includes(origin)) {
      const headers = Object.entries(paused.request.headers).map(([name, value]) => ({
        name,
        value: name.toLowerCase() === "origin" ? toProductUrl(value) : value,
      }));
      return { method: "Fetch.continueRequest", params: { headers } } as const;
    }
    return { method: "Fetch.continueRequest", params: {} } as const;
  }

  function decideResponse(paused: Paused, owner: RequestingWindow | null) {
    const received = paused.responseHeaders ?? [];
    const isDocument = paused.resourceType === "Document";
    const headers = rewrite(paused.request.url, received, isDocument ? owner : null);
    const unchanged =
      headers.length === received.length &&
      headers.every(({ name, value }, i) => name === received[i]?.name && value === received[i].value);
    if (unchanged || paused.responseStatusCode === undefined) {
      return { method: "Fetch.continueResponse", params: {} } as const;
    }
    // The question before a request across origins is answered by the rewritten headers, whatever the server
    // made of it.
    const isPreflight =
      paused.request.method === "OPTIONS" && headers.some(isNamed("access-control-allow-origin"));
    const responseCode = isPreflight ? 204 : paused.responseStatusCode;
    return {
      method: "Fetch.continueResponse",
      params: { responseCode, responsePhrase: STATUS_CODES[responseCode] ?? "-", responseHeaders: headers },
    } as const;
  }

  return {
    serve: (scheme, handler) => void schemes.set(scheme, handler),
    setRewriter: (rewrite) => {
      rewriter = rewrite;
    },
    sendSchemeTo: (origins) => {
      knowScheme = origins;
    },
    async connect(session, pages, ownerOf) {
      /** A frame within a page has another name than its page, or one of a frame. */
      const isWholePage = async (targetId: string) => {
        const found = await session.send("Target.getTargetInfo", { targetId }).catch(() => null);
        return found?.targetInfo.type === "page";
      };
      const readBody = async ({ requestId }: Paused) => {
        const { body, base64Encoded } = await session.send("Fetch.getResponseBody", { requestId });
        return base64Encoded ? body : Buffer.from(body).toString("base64");
      };
      const decide = async (paused: Paused) => {
        const owner = ownerOf(paused.frameId);
        const isResponse =
          paused.responseStatusCode !== undefined || paused.responseErrorReason !== undefined;
        const answerPage = async () => {
          if (isResponse) return pages.answerFor(paused, () => readBody(paused));
          return paused.resourceType === "Document" ? pages.answerRequest(paused) : null;
        };
        const answer = owner ? null : await answerPage();
        const decided = async () => {
          if (isResponse) return decideResponse(paused, owner);
          const isOthers =
            !owner &&
            paused.resourceType === "Document" &&
            (pages.hasOpened(paused.frameId) || !(await isWholePage(paused.frameId)));
          return decideRequest(paused, owner, ownerOf(pages.topFrameOf(paused.frameId) ?? ""), isOthers);
        };
        const { method, params } = answer ?? (await decided());
        await session.send(method, { requestId: paused.requestId, ...params });
      };
      session.on("Fetch.requestPaused", (paused) => {
        decide(paused).catch(() => {
          const refusal = { requestId: paused.requestId, errorReason: "Failed" } as const;
          // Fails in its turn when the page gave up on the request meanwhile.
          session.send("Fetch.failRequest", refusal).catch(() => {});
        });
      });
      await session.send("Fetch.enable", {
        patterns: [
          { urlPattern: "https://*.tarnwick.localhost/*" },
          { urlPattern: `*${BLOCKING_PATH}` },
          { urlPattern: "*", resourceType: "Document" },
          { urlPattern: "*", requestStage: "Response" },
          ...knowScheme.map((origin) => ({ urlPattern: `${origin}/*` })),
        ],
      });
    },
  };
}
