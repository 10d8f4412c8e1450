/** Frames of other sites in a window's page, each a process of its own. */
import { WITHOUT_CALLS } from "../../../src/lib/canvas/canvasRules.ts";
import type { FromSurface } from "../drawn/protocol.ts";
import { SURFACE_BINDING, SURFACE_WORLD } from "../drawn/surface.ts";
import type { CDPSession } from "./browser.ts";
import { frameScript, type PageKey } from "./pageScript.ts";
import { PAGE_RECORDER, type WebPages } from "./webPages.ts";

/** Also in the frames within a registered page. Only those are without an origin and yet run scripts. */
const KEEP_CALLS_OUT = `if (origin === "null") { ${WITHOUT_CALLS} }`;

/** Keys in frames reach the menu too. Frames get no bridge, and nothing in the world of their own scripts. */
export async function watchFrames(
  session: CDPSession,
  pages: WebPages,
  keyPressed: (key: PageKey) => void,
  topFrame?: string,
): Promise<void> {
  pages.watch(session, topFrame);
  session.on("Target.attachedToTarget", ({ sessionId }) => {
    const frame = session.connection()?.session(sessionId);
    if (!frame) return;
    frame.on("Runtime.bindingCalled", ({ name, payload }) => {
      if (name !== SURFACE_BINDING) return;
      const message = JSON.parse(payload) as FromSurface;
      if (message.type === "key") keyPressed(message.key);
    });
    Promise.all([
      frame.send("Page.enable"),
      frame.send("Runtime.enable"),
      frame.send("Runtime.addBinding", { name: SURFACE_BINDING, executionContextName: SURFACE_WORLD }),
      watchFrames(frame, pages, keyPressed),
      frame.send("Runtime.runIfWaitingForDebugger"),
    ]).catch(() => {
      // The frame is gone already.
    });
  });
  await Promise.all([
    session.send("Page.addScriptToEvaluateOnNewDocument", {
      source: frameScript(SURFACE_BINDING),
      worldName: SURFACE_WORLD,
    }),
    session.send("Page.addScriptToEvaluateOnNewDocument", { source: KEEP_CALLS_OUT }),
    session.send("Page.addScriptToEvaluateOnNewDocument", { source: PAGE_RECORDER }),
    session.send("Target.setAutoAttach", {
      autoAttach: true,
      // The script has to be there before the frame's own.
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "iframe" }],
    }),
  ]);
}
