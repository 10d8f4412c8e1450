/** Frames in a window's page; those of other sites have a process of their own. */
import { WITHOUT_CALLS } from "../../../src/lib/canvas/canvasRules.ts";
import type { ContextPoint, FromSurface } from "../drawn/protocol.ts";
import { SURFACE_BINDING, SURFACE_WORLD } from "../drawn/surface.ts";
import type { CDPSession } from "./browser.ts";
import { PAGE_DIALOGS, WORDS_EVENT } from "./pageDialogs.ts";
import { frameScript, type PageKey } from "./pageScript.ts";
import { PAGE_RECORDER, type WebPages } from "./webPages.ts";

/**
 * Also in the frames within a registered page: only those are without an origin and yet run scripts. And in pages that an
 * agent has opened, whose frame takes this feature from them (`limitFrame`).
 */
const KEEP_CALLS_OUT = `if (origin === "null" || document.featurePolicy?.allowsFeature("gamepad") === false) { ${WITHOUT_CALLS} }`;

interface FrameEvents {
  key(key: PageKey): void;
  /** At its place in the page that is looked at. */
  rightClick(point: ContextPoint, refocus: () => Promise<unknown>): void;
  /** The page in this frame tells the user something, and waits for no answer. */
  words(frameId: string, host: string, words: string): void;
}

/** Where something in a frame lies in the page, or in the outermost frame that shares its process. */
async function placeOf(session: CDPSession, frameId: string, point: ContextPoint): Promise<ContextPoint> {
  const { backendNodeId } = await session.send("DOM.getFrameOwner", { frameId });
  const { model } = await session.send("DOM.getBoxModel", { backendNodeId });
  const [left = 0, top = 0] = model.content;
  return { ...point, x: point.x + left, y: point.y + top };
}

function followFrames(session: CDPSession, ownFrame: string, pages: WebPages, events: FrameEvents): void {
  const frames = new Map<number, string>();
  session.on("Runtime.executionContextCreated", ({ context }) => {
    if (context.name === SURFACE_WORLD) frames.set(context.id, context.auxData.frameId);
  });
  session.on("Runtime.executionContextDestroyed", ({ executionContextId }) =>
    frames.delete(executionContextId),
  );
  session.on("Runtime.executionContextsCleared", () => frames.clear());
  session.on("Runtime.bindingCalled", async ({ name, payload, executionContextId }) => {
    const frameId = frames.get(executionContextId);
    if (name !== SURFACE_BINDING || !frameId) return;
    const message = JSON.parse(payload) as FromSurface;
    if (message.type === "typed") return pages.typedInto(frameId);
    if (message.type === "words") return events.words(frameId, message.host, message.words);
    if (message.type !== "context") return;
    const { point } = message;
    const place = frameId === ownFrame ? point : await placeOf(session, frameId, point).catch(() => null);
    const refocus = async () =>
      session
        .send("Runtime.evaluate", {
          contextId: executionContextId,
          expression: "refocus()",
          userGesture: true,
        })
        .catch(() => {});
    if (place) events.rightClick(place, refocus);
  });
}

/**
 * Keys and right clicks in frames reach the menus too. Frames get no bridge, and nothing in the world of their own
 * scripts.
 */
export async function watchFrames(
  session: CDPSession,
  pages: WebPages,
  ownFrame: string,
  events: FrameEvents & { isWindow?: boolean },
): Promise<void> {
  pages.watch(session, ownFrame, events.isWindow ?? false);
  followFrames(session, ownFrame, pages, events);
  session.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
    const frame = session.connection()?.session(sessionId);
    if (!frame) return;
    if (targetInfo.type !== "iframe") {
      // A worker, which the browser holds back like a frame.
      frame
        .send("Runtime.runIfWaitingForDebugger")
        .then(() => session.send("Target.detachFromTarget", { sessionId }))
        .catch(() => {});
      return;
    }
    frame.on("Runtime.bindingCalled", ({ name, payload }) => {
      if (name !== SURFACE_BINDING) return;
      const message = JSON.parse(payload) as FromSurface;
      if (message.type === "key") events.key(message.key);
    });
    const rightClick: FrameEvents["rightClick"] = (point, refocus) =>
      void placeOf(session, targetInfo.targetId, point).then(
        (place) => events.rightClick(place, refocus),
        () => {},
      );
    Promise.all([
      frame.send("Page.enable"),
      watchFrames(frame, pages, targetInfo.targetId, { ...events, rightClick, isWindow: false }),
      frame.send("Runtime.enable"),
      frame.send("Runtime.addBinding", { name: SURFACE_BINDING, executionContextName: SURFACE_WORLD }),
      frame.send("Runtime.runIfWaitingForDebugger"),
    ]).catch(() => {
      // The frame is gone already.
    });
  });
  await Promise.all([
    session.send("Page.addScriptToEvaluateOnNewDocument", {
      source: frameScript(SURFACE_BINDING, WORDS_EVENT),
      worldName: SURFACE_WORLD,
    }),
    session.send("Page.addScriptToEvaluateOnNewDocument", { source: KEEP_CALLS_OUT }),
    session.send("Page.addScriptToEvaluateOnNewDocument", { source: PAGE_DIALOGS }),
    session.send("Page.addScriptToEvaluateOnNewDocument", { source: PAGE_RECORDER }),
    session.send("Target.setAutoAttach", {
      autoAttach: true,
      // The script has to be there before the frame's own.
      waitForDebuggerOnStart: true,
      flatten: true,
      // All that the browser holds back: whatever isn't listed would wait for ever.
      filter: [{ type: "iframe" }, { type: "worker" }, { type: "worklet" }],
    }),
  ]);
}
