/**
 * The browser writes a page's local storage down now and then only, and throws all of it away when a full disk has
 * refused a few of these writes. What it holds is kept here as well, and in a file, so that neither a browser that
 * dies nor a disk that was full for a minute takes the user's words along.
 */
import { readFile } from "node:fs/promises";
import { setTimeout as delay } from "node:timers/promises";
import type { Protocol } from "puppeteer-core";
import { writeFileAtomic } from "../../../system/atomicFile.ts";
import type { CDPSession } from "./browser.ts";

export interface StorageKeeper {
  watch(session: CDPSession, origin: () => string): Promise<void>;
  /** Puts what the browser may have lost into the storage of the next document, before its own scripts run. */
  restore(session: CDPSession, origin: string): Promise<void>;
  /** Writes down what the pages hold. Answers false where the disk doesn't take it. */
  save(): Promise<boolean>;
}

const SAVE_MS = 5000;
/** A page that never stops computing tells nothing. */
const PAGE_PATIENCE_MS = 1000;

interface SavedStorage {
  /** The disk has refused something, so that the browser's own storage may be older. */
  isNewer: boolean;
  items: [key: string, value: string | null][];
}

export function createStorageKeeper(file: () => string): StorageKeeper {
  /** null: removed. */
  const items = new Map<string, string | null>();
  /** The application's own, each with its origin. */
  const pages = new Map<CDPSession, string>();
  let isWritten = true;
  let wasRefused = false;
  let timer: NodeJS.Timeout | undefined;
  let writing = Promise.resolve(true);

  function change(key: string, value: string | null): void {
    items.set(key, value);
    isWritten = false;
    timer ??= setTimeout(writeChanges, SAVE_MS).unref();
  }

  function writeChanges(): Promise<boolean> {
    clearTimeout(timer);
    timer = undefined;
    writing = writing.then(write);
    return writing;
  }
  async function write(): Promise<boolean> {
    if (isWritten) return true;
    isWritten = true;
    const saved: SavedStorage = { isNewer: wasRefused, items: [...items] };
    try {
      await writeFileAtomic(file(), JSON.stringify(saved), { mode: 0o600 });
      return true;
    } catch {
      isWritten = false;
      wasRefused = true;
      return false;
    }
  }
  async function readSaved(): Promise<SavedStorage> {
    try {
      return JSON.parse(await readFile(file(), "utf8"));
    } catch {
      return { isNewer: false, items: [] };
    }
  }

  const openPage = () => [...pages].find(([session]) => !session.detached);
  /** A browser that has given up its storage tells of no changes either. */
  async function readPage([session, origin]: [CDPSession, string]): Promise<void> {
    const storageId = { storageKey: `${origin}/`, isLocalStorage: true };
    const { entries } = await session.send("DOMStorage.getDOMStorageItems", { storageId });
    const held = new Map(entries as [string, string][]);
    for (const key of new Set([...items.keys(), ...held.keys()])) {
      const value = held.get(key) ?? null;
      if ((items.get(key) ?? null) !== value) change(key, value);
    }
  }

  return {
    async watch(session, origin) {
      const keep = ({ storageId, key }: StorageChange, value: string | null) => {
        const { isLocalStorage, storageKey = "" } = storageId;
        if (isLocalStorage && origin() && storageKey.startsWith(`${origin()}/`)) change(key, value);
      };
      session.on("DOMStorage.domStorageItemAdded", (change) => keep(change, change.newValue));
      session.on("DOMStorage.domStorageItemUpdated", (change) => keep(change, change.newValue));
      session.on("DOMStorage.domStorageItemRemoved", (change) => keep(change, null));
      await session.send("DOMStorage.enable");
    },
    async restore(session, origin) {
      // The window's empty first page comes before.
      const onNavigated = ({ frame }: { frame: Protocol.Page.Frame }) => {
        if (frame.parentId || !frame.url.startsWith(`${origin}/`)) return;
        session.off("Page.frameNavigated", onNavigated);
        pages.set(session, origin);
        if (identifier)
          session.send("Page.removeScriptToEvaluateOnNewDocument", { identifier }).catch(() => {});
        readPage([session, origin]).catch(() => {});
      };
      let identifier = "";
      session.on("Page.frameNavigated", onNavigated);
      if (openPage()) return;
      const saved = items.size > 0 ? { isNewer: true, items: [...items] } : await readSaved();
      const isNeeded = `location.origin === ${JSON.stringify(origin)} && (${saved.isNewer} || !localStorage.length)`;
      const source = `if (${isNeeded})
        for (const [key, value] of ${JSON.stringify(saved.items)})
          if (value === null) localStorage.removeItem(key);
          else localStorage.setItem(key, value);`;
      ({ identifier } = await session.send("Page.addScriptToEvaluateOnNewDocument", { source }));
    },
    async save() {
      const page = openPage();
      const patience = delay(PAGE_PATIENCE_MS, undefined, { ref: false });
      if (page) await Promise.race([readPage(page).catch(() => {}), patience]);
      return writeChanges();
    },
  };
}

interface StorageChange {
  storageId: { isLocalStorage: boolean; storageKey?: string };
  key: string;
}
