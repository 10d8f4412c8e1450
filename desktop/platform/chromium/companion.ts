/**
 * A small extension of our own inside the browser: the one place from which windows can be opened and
 * focused, pages zoomed and notifications shown, on every system alike.
 */
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { Browser } from "./browser.ts";

export interface BrowserWindow {
  id: number;
  left: number;
  top: number;
  width: number;
  height: number;
  state: "normal" | "minimized" | "maximized" | "fullscreen";
}

export interface BrowserDisplay {
  id: string;
  isPrimary: boolean;
  deviceScaleFactor?: number;
  bounds: { left: number; top: number; width: number; height: number };
  workArea: { left: number; top: number; width: number; height: number };
}

/**
 * Both sides share these names: the worker sends one with its arguments as JSON, and loadCompanion
 * calls the handler of that name. Arguments therefore have to survive JSON.
 */
export interface CompanionEvents {
  bounds: (window: BrowserWindow) => void;
  zoom: (tabId: number, factor: number) => void;
  displays: () => void;
  /** Clicked, or closed without that. */
  notification: (id: string, clicked: boolean) => void;
}

export interface Companion {
  /** Calls `chrome.<name>` with plain data. */
  call<T = void>(name: string, ...args: unknown[]): Promise<T>;
}

/** The part of the extension interfaces whose events matter here. */
interface ExtensionEvent<Listener> {
  addListener(listener: Listener): void;
}
declare const chrome: {
  windows: { onBoundsChanged: ExtensionEvent<CompanionEvents["bounds"]> };
  tabs: { onZoomChange: ExtensionEvent<(change: { tabId: number; newZoomFactor: number }) => void> };
  system: { display: { onDisplayChanged: ExtensionEvent<CompanionEvents["displays"]> } };
  notifications: Record<"onClicked" | "onClosed", ExtensionEvent<(id: string) => void>>;
};

/** Sent to the extension as text, so it stands alone. */
function listenInBrowser(tell: (message: string) => void): void {
  // Ties the arguments to the event's handler type. A zoom of tab 7 to 1.5 travels as
  // ["zoom",7,1.5].
  const send = <E extends keyof CompanionEvents>(event: E, ...args: Parameters<CompanionEvents[E]>) =>
    tell(JSON.stringify([event, ...args]));
  chrome.windows.onBoundsChanged.addListener((window) => send("bounds", window));
  chrome.tabs.onZoomChange.addListener(({ tabId, newZoomFactor }) => send("zoom", tabId, newZoomFactor));
  chrome.system.display.onDisplayChanged.addListener(() => send("displays"));
  chrome.notifications.onClicked.addListener((id) => send("notification", id, true));
  chrome.notifications.onClosed.addListener((id) => send("notification", id, false));
}

/**
 * Resolves once the worker listens for events. The steps depend on their order: the extension's id
 * finds its worker, and the binding must exist before the listeners that call it.
 */
export async function loadCompanion(browser: Browser, events: CompanionEvents): Promise<Companion> {
  const folder = path.join(import.meta.dirname, "companion");
  const { id } = await browser.session.send("Extensions.loadUnpacked", { path: folder });
  const target = await browser.waitForTarget(
    ({ type, url }) => type === "service_worker" && url.startsWith(`chrome-extension://${id}/`),
  );
  // The worker lives as long as somebody is attached to it.
  const session = await browser.attach(target.targetId);
  // Listens before the binding is added, so that no message can come too early. The binding's name
  // goes unchecked, as this session adds just one.
  session.on("Runtime.bindingCalled", ({ payload }) => {
    const [event, ...args] = JSON.parse(payload) as [keyof CompanionEvents, ...unknown[]];
    (events[event] as (...args: unknown[]) => void)(...args);
  });
  await session.send("Runtime.enable");
  await session.send("Runtime.addBinding", { name: "tellShell" });
  // Asks for `windows` too, since listenInBrowser reads `chrome.windows` as soon as it runs.
  const isReady = async () => {
    const expression = "typeof chrome === 'object' && 'windows' in chrome";
    return (await session.send("Runtime.evaluate", { expression })).result.value === true;
  };
  // Asks again after 10 ms for as long as the answer is no; a send that fails ends the wait and
  // rejects loadCompanion.
  while (!(await isReady())) await delay(10);
  // The template puts in the function's source text, and `tellShell` is looked up in the worker,
  // where the binding made it a global.
  await session.send("Runtime.evaluate", { expression: `(${listenInBrowser})(tellShell)` });

  return {
    async call<T>(name: string, ...args: unknown[]): Promise<T> {
      // The name goes into the script as it stands, the arguments as a JSON array that is spread:
      // call("tabs.setZoom", 7, 1.5) runs chrome.tabs.setZoom(...[7,1.5]). An undefined argument
      // arrives as null.
      const { result, exceptionDetails } = await session.send("Runtime.evaluate", {
        expression: `chrome.${name}(...${JSON.stringify(args)})`,
        awaitPromise: true,
        returnByValue: true,
      });
      // An exception or rejection in the worker doesn't make send fail; it comes back as details,
      // which become an error for the caller here.
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value as T;
    },
  };
}
