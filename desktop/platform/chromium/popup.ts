/** Windows that web pages opened, for a sign-in for instance: the pages' own, but with none of the browser's menus. */
import { wait } from "../../../src/lib/wait.ts";
import { createSurface } from "../drawn/surface.ts";
import type { Browser, CDPSession } from "./browser.ts";
import { runEditCommand } from "./editCommand.ts";
import { NOWHERE } from "./origins.ts";
import type { WebPages } from "./webPages.ts";

/** A page that never stops computing can't ask. */
const ASK_MS = 5000;

export interface Popups {
  opened(targetId: string): void;
  closed(targetId: string): void;
  /** Ends what the browser asks there, as it keeps every other window from asking. */
  stay(): Promise<void>;
  /** Titles of those that go with this window and hold what the user would lose. */
  guardedIn(topFrame: string): Promise<string[]>;
  /** Unasked. */
  closeWith(topFrame: string): void;
}

async function cover(session: CDPSession): Promise<void> {
  const nothing = () => {};
  const surface = createSurface({
    menuChosen: nothing,
    keyPressed: nothing,
    focusChanged: nothing,
    edit: (command) => void runEditCommand(session, command).catch(nothing),
  });
  await Promise.all([
    session.send("Page.enable"),
    session.send("Runtime.enable"),
    surface.connect(session, { toOpenPage: true }),
  ]);
}

const stay = (session: CDPSession) =>
  session.send("Page.handleJavaScriptDialog", { accept: false }).catch(() => {});

/**
 * Whether its page would ask the user to stay, as for a text that was typed into it. It does stay. Whoever closes it
 * for another window's sake asks in its place: the browser shows one such question at a time, and queues all others.
 */
async function isGuarded(session: CDPSession): Promise<boolean> {
  // Behind another dialog it would go unasked.
  await stay(session);
  let asks = false;
  const answer = ({ type }: { type: string }) => {
    asks ||= type === "beforeunload";
    void stay(session);
  };
  session.on("Page.javascriptDialogOpening", answer);
  const led = session.send("Page.navigate", { url: NOWHERE }).catch(() => {});
  await Promise.race([led, wait(ASK_MS)]);
  session.off("Page.javascriptDialogOpening", answer);
  return asks;
}

export function createPopups(browser: Browser, pages: WebPages): Popups {
  const sessions = new Map<string, Promise<CDPSession | null>>();

  return {
    opened(targetId) {
      if (sessions.has(targetId)) return;
      const attached = browser.attach(targetId);
      // A page that stands still as it opens is covered later.
      attached.then(cover).catch(() => {});
      sessions.set(
        targetId,
        attached.catch(() => null),
      );
    },
    closed: (targetId) => void sessions.delete(targetId),
    async stay() {
      for (const session of await Promise.all(sessions.values())) if (session) await stay(session);
    },
    async guardedIn(topFrame) {
      const titles: string[] = [];
      for (const targetId of pages.openedFrom(topFrame)) {
        const session = await sessions.get(targetId);
        if (!session || !(await isGuarded(session))) continue;
        const found = await browser.session.send("Target.getTargetInfo", { targetId }).catch(() => null);
        if (found) titles.push(found.targetInfo.title);
      }
      return titles;
    },
    closeWith(topFrame) {
      for (const targetId of pages.openedFrom(topFrame))
        browser.session.send("Target.closeTarget", { targetId }).catch(() => {});
    },
  };
}
