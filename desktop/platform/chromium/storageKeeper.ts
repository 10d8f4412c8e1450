/**
 * The browser writes a page's local storage down now and then only. What changed since the start is kept here as
 * well, so that a browser that dies takes no word of the user along.
 */
import type { Protocol } from "puppeteer-core";
import type { CDPSession } from "./browser.ts";

export interface StorageKeeper {
  watch(session: CDPSession, origin: () => string): Promise<void>;
  /** Puts everything into the storage of the next document, before its own scripts run. */
  restore(session: CDPSession, origin: string): Promise<void>;
}

export function createStorageKeeper(): StorageKeeper {
  /** null: removed. */
  const items = new Map<string, string | null>();
  return {
    async watch(session, origin) {
      const keep = ({ storageId, key }: StorageChange, value: string | null) => {
        const { isLocalStorage, storageKey = "" } = storageId;
        if (isLocalStorage && origin() && storageKey.startsWith(`${origin()}/`)) items.set(key, value);
      };
      session.on("DOMStorage.domStorageItemAdded", (change) => keep(change, change.newValue));
      session.on("DOMStorage.domStorageItemUpdated", (change) => keep(change, change.newValue));
      session.on("DOMStorage.domStorageItemRemoved", (change) => keep(change, null));
      await session.send("DOMStorage.enable");
    },
    async restore(session, origin) {
      if (items.size === 0) return;
      const source = `if (location.origin === ${JSON.stringify(origin)})
        for (const [key, value] of ${JSON.stringify([...items])})
          if (value === null) localStorage.removeItem(key);
          else localStorage.setItem(key, value);`;
      const { identifier } = await session.send("Page.addScriptToEvaluateOnNewDocument", { source });
      // The window's empty first page comes before.
      const onNavigated = ({ frame }: { frame: Protocol.Page.Frame }) => {
        if (frame.parentId || !frame.url.startsWith(`${origin}/`)) return;
        session.off("Page.frameNavigated", onNavigated);
        session.send("Page.removeScriptToEvaluateOnNewDocument", { identifier }).catch(() => {});
      };
      session.on("Page.frameNavigated", onNavigated);
    },
  };
}

interface StorageChange {
  storageId: { isLocalStorage: boolean; storageKey?: string };
  key: string;
}
