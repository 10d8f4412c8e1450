/** A window that a web page opened, for a sign-in for instance: the page's own, but with none of the browser's menus. */
import { createSurface } from "../drawn/surface.ts";
import type { Browser } from "./browser.ts";
import { runEditCommand } from "./editCommand.ts";

export async function coverPopup(browser: Browser, targetId: string): Promise<void> {
  const session = await browser.attach(targetId);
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
