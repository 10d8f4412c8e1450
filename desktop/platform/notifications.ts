/*
 * Shows a notification through the desktop's bus when one was given, and through the browser when
 * there is none or the bus call rejects. Each browser notification gets an id under which its
 * click handler waits in a map; `ended` has to be called with that same id to run or drop it. What
 * the desktop has taken never enters this map.
 */
import type { Companion } from "./chromium/companion.ts";
import type { BusNotifications } from "./system/busNotifications.ts";
import type { Notifications } from "./types.ts";

export interface HostNotifications extends Notifications {
  /** The system says that a notification was clicked or went away. */
  ended(id: string, clicked: boolean): void;
}

/** What the desktop doesn't take itself, the browser hands to the system, or draws. */
export function createNotifications(
  companion: () => Promise<Companion> | null,
  desktop: BusNotifications | null,
): HostNotifications {
  const clicks = new Map<string, () => void>();
  let lastId = 0;
  function showInBrowser({ title, body, silent, onClick }: Parameters<Notifications["show"]>[0]): void {
    const id = `tarnwick-${++lastId}`;
    clicks.set(id, onClick);
    const details = { type: "basic", iconUrl: "icon.png", title, message: body, silent };
    companion()
      ?.then(({ call }) => call("notifications.create", id, details))
      .catch((error: Error) => {
        clicks.delete(id);
        console.error(`[notify] ${error.message}`);
      });
  }
  return {
    isSupported: () => true,
    show(notification) {
      if (!desktop) return showInBrowser(notification);
      desktop.show(notification).catch(() => showInBrowser(notification));
    },
    ended(id, clicked) {
      const click = clicks.get(id);
      // Removed before `clicked` is looked at, so a second report for the same id finds no
      // handler.
      clicks.delete(id);
      if (!clicked) return;
      companion()
        ?.then(({ call }) => call("notifications.clear", id))
        .catch(() => {});
      click?.();
    },
  };
}
