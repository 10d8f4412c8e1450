/** Delivers the shell's messages to the document that a window shows. */
import { rm } from "node:fs/promises";
import type { CDPSession } from "./browser.ts";
import { type MeasuredMessage, measureMessage, writeParts } from "./largeMessage.ts";
import type { ShellMessage } from "./pageScript.ts";

/** Characters of one delivery: larger ones are slower for each character, and the page waits longer in one go. */
const MAX_DELIVERY = 64 * 1024;

export interface PageLink {
  /** A document says that its bridge is ready; messages wait until it is looked at. */
  connect(contextId: number): void;
  /** Whether a message came from the connected document's own script. */
  isBridge(contextId: number): Promise<boolean>;
  /** Dropped while no document with the bridge is there. */
  send(message: ShellMessage): void;
  flushed(): Promise<void>;
  /** Paths of the files that were just dropped. */
  droppedPaths(count: number): Promise<string[]>;
  disconnect(): void;
}

interface Document {
  contextId: number;
  receiver: Promise<string | null>;
  queue: MeasuredMessage[];
  delivery: Promise<void> | null;
}

export function createPageLink(
  session: CDPSession,
  receiverName: string,
  bridgeOrigin: () => string,
  /** The browser's own folder. */
  profile: string,
): PageLink {
  let current: Document | null = null;

  /**
   * The reference to the document's receiver; null when the script context is not the window's top document
   * or of another origin. `window`, `top` and `location` are what no script can change in its own context.
   */
  async function takeReceiver(contextId: number): Promise<string | null> {
    const name = JSON.stringify(receiverName);
    const { result } = await session.send("Runtime.evaluate", {
      contextId,
      expression: `(() => {
        if (window !== window.top || window.location.origin !== ${JSON.stringify(bridgeOrigin())}) return null;
        const receiver = window[${name}];
        delete window[${name}];
        return receiver;
      })()`,
    });
    return result.objectId ?? null;
  }

  async function deliverAsFile(objectId: string, parts: string[]): Promise<void> {
    const { file, ends } = await writeParts(profile, parts);
    try {
      const { result: input } = await session.send("Runtime.callFunctionOn", {
        objectId,
        functionDeclaration: `function () { return Object.assign(document.createElement("input"), { type: "file" }); }`,
      });
      await session.send("DOM.setFileInputFiles", { files: [file], objectId: input.objectId });
      await session.send("Runtime.callFunctionOn", {
        objectId,
        functionDeclaration: "function (input, ends) { return this.receiveFile(input.files[0], ends); }",
        arguments: [{ objectId: input.objectId }, { value: ends }],
        awaitPromise: true,
      });
    } finally {
      await rm(file, { force: true });
    }
  }

  async function deliver(document: Document): Promise<void> {
    try {
      const objectId = await document.receiver;
      while (objectId && document === current && document.queue.length > 0) {
        if (document.queue[0]?.parts) {
          await deliverAsFile(objectId, document.queue.shift()?.parts ?? []);
          continue;
        }
        let size = 0;
        let count = 0;
        while (count < document.queue.length && size < MAX_DELIVERY && !document.queue[count]?.parts) {
          size += document.queue[count++]?.size ?? 0;
        }
        const messages = document.queue.splice(0, count).map(({ message }) => message);
        await session.send("Runtime.callFunctionOn", {
          objectId,
          functionDeclaration: "function (messages) { this.receive(messages); }",
          arguments: [{ value: messages }],
        });
      }
    } catch {
      // The document went away while it was being told.
    } finally {
      document.delivery = null;
    }
  }

  return {
    connect(contextId) {
      const receiver = takeReceiver(contextId).catch(() => null);
      current = { contextId, receiver, queue: [], delivery: null };
    },
    async isBridge(contextId) {
      return current?.contextId === contextId && (await current.receiver) !== null;
    },
    send(message) {
      if (!current) return;
      current.queue.push(measureMessage(message));
      current.delivery ??= deliver(current);
    },
    async flushed() {
      await current?.delivery;
    },
    async droppedPaths(count) {
      const objectId = await current?.receiver;
      if (!objectId) return [];
      const pathOf = async (index: number) => {
        const { result } = await session.send("Runtime.callFunctionOn", {
          objectId,
          functionDeclaration: "function (index) { return this.droppedFiles[index]; }",
          arguments: [{ value: index }],
        });
        if (!result.objectId) return "";
        return (await session.send("DOM.getFileInfo", { objectId: result.objectId })).path;
      };
      return Promise.all(Array.from({ length: count }, (_, index) => pathOf(index).catch(() => "")));
    },
    disconnect() {
      current = null;
    },
  };
}
