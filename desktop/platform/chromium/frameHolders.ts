/** The elements of the window's page that hold frames. */
import { PANE_FRAME } from "../../../src/lib/framedPage.ts";
import type { CDPSession } from "./browser.ts";

/**
 * The browser tells a page nothing when a frame in it stays as it is, after a download for instance, so that it would
 * wait for the frame's next page forever.
 */
export const endLoading = (session: CDPSession, frameId: string): Promise<void> =>
  runInHolder(session, frameId, 'this.dispatchEvent(new Event("load"))');

/** Runs a script on the element that holds a frame. */
export async function runInHolder(session: CDPSession, frameId: string, script: string): Promise<void> {
  const { backendNodeId } = await session.send("DOM.getFrameOwner", { frameId });
  const { object } = await session.send("DOM.resolveNode", { backendNodeId });
  const functionDeclaration = `function () { ${script}; }`;
  await session.send("Runtime.callFunctionOn", { objectId: object.objectId, functionDeclaration });
}

/** The frame that the window's page knows by this name. */
export async function frameNamed(session: CDPSession, name: string): Promise<string | undefined> {
  const expression = `document.querySelector("iframe[${PANE_FRAME}=" + CSS.escape(${JSON.stringify(name)}) + "]")`;
  const { result } = await session.send("Runtime.evaluate", { expression });
  if (!result.objectId) return undefined;
  return (await session.send("DOM.describeNode", { objectId: result.objectId })).node.frameId;
}
