/*
 * Shows system notifications for the UI and brings the window forward when one is clicked. A click
 * can also carry a command, which goes to the page over the same channel as a menu command.
 */
import type { MenuCommand } from "../../src/lib/bridgeTypes.ts";
import { emit, handle, listen } from "../bridge.ts";
import type { HostWindow, Platform } from "../platform/types.ts";

const MAX_TITLE = 120;
const MAX_BODY = 240;

export function registerNotifyIpc(
  platform: Platform,
  getWindow: () => HostWindow | null,
  focusWindow: () => void,
): void {
  const { ipc, notifications } = platform;

  listen(ipc, "window:come-forward", () => focusWindow());
  handle(ipc, "notify:supported", () => notifications.isSupported());

  handle(ipc, "notify:show", (_event, request) => {
    if (!notifications.isSupported()) return false;
    const { title, body, sound, command, arg } = (request ?? {}) as Record<string, unknown>;
    const shownTitle = clamp(title, MAX_TITLE);
    const shownBody = clamp(body, MAX_BODY);
    if (!shownTitle && !shownBody) return false;

    // Runs at the click, perhaps long after the request, so the window is looked up then and not
    // remembered from before.
    const onClick = () => {
      focusWindow();
      if (typeof command !== "string" || command === "") return;
      emit(getWindow()?.page, "menu:command", { command, arg } as MenuCommand);
    };
    try {
      notifications.show({
        title: shownTitle || "Tarnwick",
        body: shownBody,
        silent: sound !== true,
        onClick,
      });
      return true;
    } catch {
      return false;
    }
  });
}

/**
 * Anything but text becomes empty, and a title of 300 characters is cut to 120.
 */
function clamp(text: unknown, length: number): string {
  return typeof text === "string" ? text.slice(0, length) : "";
}
