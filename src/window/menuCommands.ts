/**
 * What the shell asks of the main window: from menus, the tray, links, opened files and notifications.
 *
 * The shell sends what it held back as soon as the page has loaded, which may be before the window is drawn
 * or the user signed in. So commands are taken from the first moment, and kept for the window.
 */
import { showError } from "../app/notices/notices.ts";
import { connectToServer } from "../app/signIn/teamServer.tsx";
import type { MenuCommand } from "../lib/bridgeTypes.ts";
import { getDesktopBridge } from "../services/desktopBridge.ts";
import { agreesToLink } from "./linkQuestions.tsx";

type Handler = (command: MenuCommand) => void;

/** A menu press that found no window is over after this time; an opened file or link still counts. */
const PRESS_LIFETIME_MS = 10_000;

let handler: Handler | null = null;
/** The newest of each kind. */
const waiting = new Map<MenuCommand["command"], { command: MenuCommand; at: number }>();

async function moveToServer(command: Extract<MenuCommand, { command: "use-team-server" }>): Promise<void> {
  if (await agreesToLink(command)) await connectToServer(command.arg);
}

export function receiveMenuCommands(): void {
  getDesktopBridge()?.menu.onCommand((command) => {
    if (handler) handler(command);
    // It leads to the sign-in that is still missing.
    else if (command.command === "use-team-server") void moveToServer(command).catch(showError);
    else waiting.set(command.command, { command, at: Date.now() });
  });
}

export function handleMenuCommands(next: Handler): () => void {
  handler = next;
  const held = [...waiting.values()];
  waiting.clear();
  for (const { command, at } of held)
    if (command.arg !== undefined || Date.now() - at < PRESS_LIFETIME_MS) next(command);
  return () => {
    if (handler === next) handler = null;
  };
}
