/** Windows that web pages opened, for a sign-in for instance: the pages' own, but with none of the browser's menus. */
import { createSurface } from "../drawn/surface.ts";
import type { Browser, CDPSession } from "./browser.ts";
import { runEditCommand } from "./editCommand.ts";
import { askPage } from "./unsavedPages.ts";
import type { WebPages } from "./webPages.ts";

export interface Popups {
  opened(targetId: string): void;
  closed(targetId: string): void;
  /** Titles of those that go with this window and hold what the user would lose. */
  unsaved(topFrame: string): Promise<string[]>;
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
    async unsaved(topFrame) {
      const asked = pages.openedFrom(topFrame).map(async (targetId) => {
        const session = await sessions.get(targetId);
        const title = session ? await askPage(session) : "";
        if (title !== null) return title;
        const found = await browser.session.send("Target.getTargetInfo", { targetId }).catch(() => null);
        return found?.targetInfo.title ?? "";
      });
      return (await Promise.all(asked)).filter(Boolean);
    },
    closeWith(topFrame) {
      for (const targetId of pages.openedFrom(topFrame))
        browser.session.send("Target.closeTarget", { targetId }).catch(() => {});
    },
  };
}
