/** Notifications under the application's own name: by the browser's, desktops would group and mute them. */
import type { MessageBus } from "dbus-native";
import type { Notifications } from "../types.ts";
import { findBus, onSignal } from "./sessionBus.ts";

const NAME = "org.freedesktop.Notifications";
const PATH = "/org/freedesktop/Notifications";
const AS_THE_DESKTOP_LIKES = -1;
/**
 * The ampersand has to go first: replaced last, it would escape the entities that the other two
 * steps had just made.
 */
const plain = (text: string) => text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");

export interface BusNotifications {
  /** Rejects where nobody shows notifications. */
  show(notification: Parameters<Notifications["show"]>[0]): Promise<void>;
}

export function createBusNotifications(application: { name: string; icon: string }): BusNotifications {
  // A promise rather than the bus itself, so that calls made while the first is still connecting
  // share its connection and listeners.
  let connected: Promise<MessageBus> | null = null;
  // Keyed by the id that the notification server answers with, and kept until it reports the
  // closing.
  const clicks = new Map<number, () => void>();

  async function connect(bus: MessageBus): Promise<MessageBus> {
    const follow = (member: string, heard: (id: number) => void) =>
      onSignal(bus, { path: PATH, name: NAME, member }, ([id]) => heard(Number(id)));
    // Both subscriptions are awaited before anything is sent, so that a quick click or closing
    // isn't missed.
    await Promise.all([
      follow("ActionInvoked", (id) => clicks.get(id)?.()),
      follow("NotificationClosed", (id) => void clicks.delete(id)),
    ]);
    return bus;
  }

  return {
    async show({ title, body, silent, onClick }) {
      if (!connected) {
        const bus = findBus();
        if (!bus) throw new Error("There is no session bus.");
        connected = connect(bus);
      }
      const bus = await connected;
      const hints = silent ? [["suppress-sound", ["b", true]]] : [];
      // The body must match the signature in order and type. The 0 replaces no earlier
      // notification. `default` is the one action offered, which is why the click listener needs
      // the id alone.
      const id = await bus.invoke<number>({
        destination: NAME,
        path: PATH,
        interface: NAME,
        member: "Notify",
        signature: "susssasa{sv}i",
        body: [
          application.name,
          0,
          application.icon,
          title,
          plain(body),
          ["default", "Open"],
          hints,
          AS_THE_DESKTOP_LIKES,
        ],
      });
      clicks.set(Number(id), onClick);
    },
  };
}
