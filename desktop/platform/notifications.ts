import type { Companion } from "./chromium/companion.ts";
import type { Notifications } from "./types.ts";

export interface HostNotifications extends Notifications {
  /** The system says that a notification was clicked or went away. */
  ended(id: string, clicked: boolean): void;
}

/** The browser hands notifications to the system, and draws them where that takes none. */
export function createNotifications(companion: () => Promise<Companion> | null): HostNotifications {
  const clicks = new Map<string, () => void>();
  let lastId = 0;
  return {
    isSupported: () => true,
    show({ title, body, silent, onClick }) {
      const id = `tarnwick-${++lastId}`;
      clicks.set(id, onClick);
      const details = { type: "basic", iconUrl: "icon.png", title, message: body, silent };
      companion()
        ?.then(({ call }) => call("notifications.create", id, details))
        .catch((error: Error) => {
          clicks.delete(id);
          console.error(`[notify] ${error.message}`);
        });
    },
    ended(id, clicked) {
      const click = clicks.get(id);
      clicks.delete(id);
      if (!clicked) return;
      companion()
        ?.then(({ call }) => call("notifications.clear", id))
        .catch(() => {});
      click?.();
    },
  };
}
