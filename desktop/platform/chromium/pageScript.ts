/**
 * What the shell puts into the pages of its windows before their own code runs.
 *
 * The functions are sent to the browser as text, so each stands alone: it may use its arguments and the
 * browser's own objects, nothing from around it.
 */
import type { bridgeTable } from "../../../src/lib/bridge.ts";
import { takeRightClick } from "../drawn/contextMenu.ts";
import type { KeyInput } from "../types.ts";
import { isBrowserCommand, isHiddenCommand, meantKey } from "./browserKeys.ts";

/** A key as pages report it, by what it means. */
export interface PageKey extends KeyInput {
  code: string;
}

export type PageMessage =
  | { type: "ready" }
  | { type: "request"; id: number; channel: string; args: unknown[] }
  | { type: "send"; channel: string; args: unknown[] }
  | { type: "dropped-files"; id: number; count: number }
  | { type: "key"; key: PageKey }
  | { type: "new-window"; url: string };

export type ShellMessage =
  | { type: "event"; channel: string; args: unknown[] }
  | { type: "result"; id: number; value?: unknown }
  | { type: "failure"; id: number; message: string };

export type BlockingCall = { channel: string; args: unknown[] } | { key: PageKey };
export type BlockingAnswer = { value?: unknown } | { failure: string };

/** The part of a page that the shell talks to. */
export interface PageReceiver {
  receive(messages: ShellMessage[]): void;
  /** One message in a file whose parts end at these bytes: the JSON, then texts that belong into it. */
  receiveFile(file: File, ends: number[]): Promise<void>;
  /** Files of the drop that is being looked at. */
  droppedFiles: File[];
}

/** Stands in JSON for a long text: with this key, the number of the part that holds it. */
export const LONG_TEXT_KEY = "\0text";

export interface PageConfig {
  /** Name of the function through which the page reaches the shell. */
  binding: string;
  /** Where the page leaves its receiver for the shell to take. */
  receiver: string;
  /** Only pages of this origin get the bridge; "" for none. */
  bridgeOrigin: string;
  /** Answered by the shell when it is ready to; the asking script stands still. */
  blockingPath: string;
}

type Post = (message: PageMessage) => void;
type Ask = (call: BlockingCall) => BlockingAnswer;

/** Keeps the browser's own shortcuts away and tells the shell of keys that the page left unused. */
function watchKeys(
  post: Post,
  ask: Ask | null,
  meant: typeof meantKey,
  isBrowsers: typeof isBrowserCommand,
  isHidden: typeof isHiddenCommand,
): void {
  const onKeyDown = (event: KeyboardEvent) => {
    if (!event.isTrusted) return;
    Object.defineProperty(event, "key", { value: meant(event) });
    const { key, code, ctrlKey, metaKey, altKey, shiftKey } = event;
    if (/^(Control|Meta|Alt|AltGraph|Shift|Dead)$/.test(key)) return;
    const modified = ctrlKey || metaKey || altKey;
    if (!modified && !/^F\d+$/.test(key) && !isHidden(event)) return;
    const pressed = { key, code, control: ctrlKey, meta: metaKey, alt: altKey, shift: shiftKey };
    if (modified && ask) {
      const answer = ask({ key: pressed });
      if ("value" in answer && answer.value === true) {
        event.preventDefault();
        event.stopImmediatePropagation();
        return;
      }
    }
    if (isBrowsers(event) || isHidden(event)) {
      // The browser must not act even when the page stops the event on its way. The page still sees an
      // event that nobody has handled.
      event.preventDefault();
      let handled = false;
      Object.defineProperty(event, "defaultPrevented", { get: () => handled });
      event.preventDefault = () => {
        handled = true;
      };
    }
    setTimeout(() => {
      if (!event.defaultPrevented) post({ type: "key", key: pressed });
    });
  };
  window.addEventListener("keydown", onKeyDown, true);
  // The page itself has nowhere to go, so the mouse's back button would lead a frame back, seen or unseen.
  window.addEventListener("mouseup", (event) => event.button > 2 && event.preventDefault(), true);
}

/** The page shows one window; what would open another is left to the shell. */
function refuseNewWindows(post: Post): void {
  const refuse = (url: string) => post({ type: "new-window", url });
  window.open = (url) => {
    if (url) refuse(new URL(url, document.baseURI).href);
    return null;
  };
  const onClick = (event: MouseEvent) => {
    if (event.defaultPrevented || event.button === 2) return;
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (!link?.href) return;
    const elsewhere = /^(?!_(self|top|parent)$)./i.test(link.target);
    if (!elsewhere && event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey) return;
    event.preventDefault();
    refuse(link.href);
  };
  window.addEventListener("click", onClick);
  window.addEventListener("auxclick", onClick);
  // Addresses that never reach the network are refused here, all others by the shell.
  window.navigation.addEventListener("navigate", (event) => {
    const { destination, downloadRequest } = event;
    if (downloadRequest === null && !destination.sameDocument && !/^https?:/.test(destination.url)) {
      event.preventDefault();
    }
  });
}

/** The object `tarnwick`, made from the table of its methods. */
function installBridge(
  table: typeof bridgeTable,
  receiverName: string,
  longTextKey: string,
  post: Post,
  ask: (call: BlockingCall) => BlockingAnswer,
): void {
  type Listener = (...args: unknown[]) => void;
  type Settle = { resolve: (value: unknown) => void; reject: (error: Error) => void };
  const listeners = new Map<string, Set<{ callback: Listener }>>();
  const waiting = new Map<number, Settle>();
  const paths = new WeakMap<File, string>();
  let lastId = 0;

  const request = (message: (id: number) => PageMessage) =>
    new Promise<unknown>((resolve, reject) => {
      const id = ++lastId;
      waiting.set(id, { resolve, reject });
      try {
        post(message(id));
      } catch (error) {
        waiting.delete(id);
        reject(error);
      }
    });

  const kinds = {
    request:
      (channel: string) =>
      (...args: unknown[]) =>
        request((id) => ({ type: "request", id, channel, args })),
    send:
      (channel: string) =>
      (...args: unknown[]) =>
        post({ type: "send", channel, args }),
    blocking:
      (channel: string) =>
      (...args: unknown[]) => {
        const answer = ask({ channel, args });
        if ("failure" in answer) throw new Error(answer.failure);
        return answer.value;
      },
    event: (channel: string) => (callback: Listener) => {
      // An entry of its own, so that one callback subscribed twice is also removed one at a time.
      const listener = { callback };
      const ofChannel = listeners.get(channel) ?? new Set();
      listeners.set(channel, ofChannel.add(listener));
      return () => void ofChannel.delete(listener);
    },
  };
  const build = (entries: object): object =>
    Object.freeze(
      Object.fromEntries(
        Object.entries(entries).map(([name, entry]) => [
          name,
          "kind" in entry ? kinds[entry.kind as keyof typeof kinds](entry.channel) : build(entry),
        ]),
      ),
    );

  const handle = (message: ShellMessage) => {
    if (message.type === "event") {
      for (const { callback } of [...(listeners.get(message.channel) ?? [])]) {
        try {
          callback(...message.args);
        } catch (error) {
          reportError(error);
        }
      }
      return;
    }
    const call = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.type === "result") call?.resolve(message.value);
    else call?.reject(new Error(message.message));
  };
  const receiver: PageReceiver = {
    receive: (messages) => {
      for (const message of messages) handle(message);
    },
    async receiveFile(file, ends) {
      const decoder = new TextDecoder("utf-8", { ignoreBOM: true });
      const bytes = new Uint8Array(await file.arrayBuffer());
      const [json = "", ...texts] = ends.map((end, i) =>
        decoder.decode(bytes.subarray(ends[i - 1] ?? 0, end)),
      );
      const putBack = (_key: string, value: { [key: string]: number } | null) =>
        texts[(value?.[longTextKey] ?? 0) - 1] ?? value;
      handle(JSON.parse(json, putBack) as ShellMessage);
    },
    droppedFiles: [],
  };
  Object.defineProperty(window, receiverName, { value: receiver, configurable: true });

  // Only the shell knows a file's path, and answers later, while the page asks during the drop. So the drop
  // is held back until the paths are here, and then played again with everything it carried.
  const replay = async (event: DragEvent | ClipboardEvent, data: DataTransfer) => {
    const files = [...data.files];
    const items = [...data.items].map((item) => {
      const entry = item.webkitGetAsEntry();
      const file = item.getAsFile();
      return { kind: item.kind, type: item.type, getAsFile: () => file, webkitGetAsEntry: () => entry };
    });
    const texts = new Map(data.types.map((type) => [type, data.getData(type)]));
    const { types, dropEffect, effectAllowed } = data;
    const target = event.composedPath()[0] ?? window;

    receiver.droppedFiles = files;
    const found = await request((id) => ({ type: "dropped-files", id, count: files.length }));
    files.forEach((file, index) => {
      paths.set(file, (found as string[])[index] ?? "");
    });
    const flags = { bubbles: true, cancelable: true, composed: true };
    const getData = (type: string) => texts.get(type) ?? "";
    const value = { files, items, types, getData, dropEffect, effectAllowed };
    // What was dropped on may have been drawn anew since.
    const isGone = target instanceof Node && !target.isConnected;
    const send = (again: Event) => (isGone ? document.body : target).dispatchEvent(again);
    if (event instanceof ClipboardEvent) {
      const isLeft = send(
        Object.defineProperty(new ClipboardEvent("paste", flags), "clipboardData", { value }),
      );
      const text = getData("text/plain");
      if (isLeft && text) document.execCommand("insertText", false, text);
      return;
    }
    const again = new DragEvent("drop", {
      ...flags,
      clientX: event.clientX,
      clientY: event.clientY,
      screenX: event.screenX,
      screenY: event.screenY,
      ctrlKey: event.ctrlKey,
      shiftKey: event.shiftKey,
      altKey: event.altKey,
      metaKey: event.metaKey,
    });
    send(Object.defineProperty(again, "dataTransfer", { value }));
  };
  const onDrop = (event: DragEvent) => {
    if (!event.isTrusted || !event.dataTransfer?.files.length) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    void replay(event, event.dataTransfer);
  };
  window.addEventListener("drop", onDrop, true);
  const onPaste = (event: ClipboardEvent) => {
    // Pictures are pasted for what they show, wherever they come from.
    const hasOthers = [...(event.clipboardData?.files ?? [])].some(({ type }) => !type.startsWith("image/"));
    if (!event.isTrusted || !event.clipboardData || !hasOthers) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    void replay(event, event.clipboardData);
  };
  window.addEventListener("paste", onPaste, true);

  const bridge = {
    ...build(table),
    pathForFile: (file: File) => paths.get(file) ?? "",
    __shell: "chromium",
  };
  Object.defineProperty(window, "tarnwick", { value: Object.freeze(bridge), enumerable: true });
  post({ type: "ready" });
}

function installPage(
  config: PageConfig,
  table: typeof bridgeTable,
  longTextKey: string,
  parts: {
    watchKeys: typeof watchKeys;
    meantKey: typeof meantKey;
    isBrowserCommand: typeof isBrowserCommand;
    isHiddenCommand: typeof isHiddenCommand;
    refuseNewWindows: typeof refuseNewWindows;
    installBridge: typeof installBridge;
  },
): void {
  const globals = window as unknown as Record<string, unknown>;
  const binding = globals[config.binding] as ((message: string) => void) | undefined;
  delete globals[config.binding];
  if (window !== window.top || !binding) return;

  const post: Post = (message) => binding(JSON.stringify(message));
  const ask: Ask = (call) => {
    const request = new XMLHttpRequest();
    request.open("POST", config.blockingPath, false);
    request.send(JSON.stringify(call));
    return JSON.parse(request.responseText) as BlockingAnswer;
  };
  const hasBridge = config.bridgeOrigin !== "" && window.location.origin === config.bridgeOrigin;
  parts.watchKeys(
    post,
    hasBridge ? ask : null,
    parts.meantKey,
    parts.isBrowserCommand,
    parts.isHiddenCommand,
  );
  parts.refuseNewWindows(post);
  if (hasBridge) parts.installBridge(table, config.receiver, longTextKey, post, ask);
}

export function pageScript(config: PageConfig, table: typeof bridgeTable): string {
  const parts = `{ watchKeys: ${watchKeys}, meantKey: ${meantKey}, isBrowserCommand: ${isBrowserCommand}, isHiddenCommand: ${isHiddenCommand}, refuseNewWindows: ${refuseNewWindows}, installBridge: ${installBridge} }`;
  return `(${installPage})(${JSON.stringify(config)}, ${JSON.stringify(table)}, ${JSON.stringify(LONG_TEXT_KEY)}, ${parts});`;
}

/** In frames, which have no bridge: what the framed page leaves unused reaches the shell's menus all the same. */
function watchFrame(
  binding: string,
  wordsEvent: string,
  takeClick: typeof takeRightClick,
  meant: typeof meantKey,
  isHidden: typeof isHiddenCommand,
): void {
  const globals = window as unknown as Record<string, unknown>;
  const post = globals[binding] as ((message: string) => void) | undefined;
  if (window === window.top || !post) return;
  const isMac = navigator.platform.startsWith("Mac");
  const isEditing =
    /^(a|(shift\+)?([cvxyz]|control|meta|alt|shift|enter|delete|backspace|home|end|arrow.*))$/;
  const onKeyDown = (event: KeyboardEvent) => {
    if (!event.isTrusted || event.defaultPrevented) return;
    // For this script alone: the page gets the key as in any browser.
    Object.defineProperty(event, "key", { value: meant(event) });
    const { key, code, ctrlKey, metaKey, altKey, shiftKey } = event;
    const [target] = event.composedPath();
    const isFormat = /^[biu]$/i.test(key) && target instanceof HTMLElement && target.isContentEditable;
    const isEdit = isFormat || isEditing.test(`${shiftKey ? "shift+" : ""}${key}`.toLowerCase());
    const isStep = !isMac && altKey && /^arrow(left|right)$/i.test(key);
    const isCommand = isStep || /^F\d+$/.test(key) || ((isMac ? metaKey : ctrlKey) && !isEdit);
    if (!isCommand && !isHidden(event)) return;
    event.preventDefault();
    const pressed = { key, code, control: ctrlKey, meta: metaKey, alt: altKey, shift: shiftKey };
    post(JSON.stringify({ type: "key", key: pressed }));
  };
  // Behind all listeners of the page, which came later and may want the key.
  const listenLast = () => {
    window.removeEventListener("keydown", onKeyDown);
    window.addEventListener("keydown", onKeyDown);
  };
  window.addEventListener("keydown", listenLast, true);
  // The browser would go back in whichever frame has moved last. Whoever shows this one knows its pages.
  window.addEventListener("mouseup", (event) => {
    if (!event.isTrusted || event.defaultPrevented || event.button < 3) return;
    event.preventDefault();
    const key = event.button === 3 ? "ArrowLeft" : "ArrowRight";
    const pressed = { key, code: key, control: false, meta: false, alt: true, shift: false };
    post(JSON.stringify({ type: "key", key: pressed }));
  });
  const onInput = ({ isTrusted }: Event) => {
    if (!isTrusted) return;
    window.removeEventListener("input", onInput, true);
    post(JSON.stringify({ type: "typed" }));
  };
  window.addEventListener("input", onInput, true);
  window.addEventListener(wordsEvent, (event) => {
    const { detail: words } = event as CustomEvent<string>;
    post(JSON.stringify({ type: "words", host: location.host, words }));
  });
  // For mail programs and the like: instead of the page, the browser would show that it can't show them.
  window.navigation.addEventListener("navigate", (event) => {
    if (!/^(https?|about|blob|data):/.test(event.destination.url)) event.preventDefault();
  });
  window.addEventListener("contextmenu", (event) => {
    const point = takeClick(event);
    if (!point) return;
    const [target] = event.composedPath();
    globals.refocus = () => target instanceof HTMLElement && target.focus({ preventScroll: true });
    post(JSON.stringify({ type: "context", point }));
  });
}

export const frameScript = (binding: string, wordsEvent: string): string =>
  `(${watchFrame})(${JSON.stringify(binding)}, ${JSON.stringify(wordsEvent)}, ${takeRightClick}, ${meantKey}, ${isHiddenCommand});`;
