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

interface Handler {
  act(command: MenuCommand): void;
  /** By a dialog, behind which nobody would see what a command does. */
  isCovered(): boolean;
}

/** A menu press that found no window is over after this time; an opened file or link still counts. */
const PRESS_LIFETIME_MS = 10_000;

const isPress = ({ arg }: MenuCommand) => arg === undefined;

let handler: Handler | null = null;
/** The newest of each kind. */
const waiting = new Map<MenuCommand["command"], { command: MenuCommand; at: number }>();

async function moveToServer(command: Extract<MenuCommand, { command: "use-team-server" }>): Promise<void> {
  if (await agreesToLink(command)) await connectToServer(command.arg);
}

export function receiveMenuCommands(): void {
  getDesktopBridge()?.menu.onCommand((command) => {
    // It leads to the sign-in that is still missing.
    if (!handler && command.command === "use-team-server") return void moveToServer(command).catch(showError);
    // Over a dialog, the menu's keys do as little as any other key.
    if (handler?.isCovered() && isPress(command)) return;
    waiting.set(command.command, { command, at: Date.now() });
    goOnWithCommands();
  });
}

/** To be called when what kept them waiting may be gone. */
export function goOnWithCommands(): void {
  for (const [name, { command, at }] of waiting) {
    if (!handler || handler.isCovered()) return;
    waiting.delete(name);
    if (!isPress(command) || Date.now() - at < PRESS_LIFETIME_MS) handler.act(command);
  }
}

export function handleMenuCommands(next: Handler): () => void {
  handler = next;
  goOnWithCommands();
  return () => {
    if (handler === next) handler = null;
  };
}
