/** The account's notifications, kept by the cloud. The window follows them, whatever it shows. */

import { createListeners } from "../../lib/listeners.ts";
import { controlPlaneToken } from "../account.ts";
import { cloudRequest } from "../controlPlane/client.ts";
import { openLiveChannel } from "../controlPlane/liveChannel.ts";
import { getDesktopBridge } from "../desktopBridge.ts";
import { createLocalStore } from "../localStore.ts";
import { whileWatched } from "../whileWatched.ts";

export interface NotificationItem {
  id: string;
  title: string;
  body: string;
  link?: string | null;
  /** ISO 8601. */
  created_at: string;
  read_at: string | null;
}
export interface NotificationsState {
  /** The notifications in the server's order. */
  items: readonly NotificationItem[];
  unread: number;
}

let state: NotificationsState = { items: [], unread: 0 };
const listeners = createListeners<NotificationsState>();
export const getNotificationsState = (): NotificationsState => state;
export const subscribeNotifications = listeners.add;
export function setNotificationsState(next: NotificationsState): void {
  state = next;
  listeners.notify(next);
}

/** Time of the newest notification that was announced or passed over; null before the first fetch. */
const lastSeen = createLocalStore<number | null>({
  key: "tarnwick.notifications.lastSeen",
  read: (stored) => (stored !== null && Number.isFinite(Number(stored)) ? Number(stored) : null),
  encode: String,
  decode: (text) => text,
});

const MOST_ANNOUNCED = 3;

/** Silent on failure: the next poll asks again. */
export async function fetchNotifications(signal?: AbortSignal): Promise<void> {
  if (!controlPlaneToken()) return;
  try {
    const reply = await cloudRequest<Partial<NotificationsState> | null>("/v1/notifications?limit=30", {
      signal,
    });
    if (signal?.aborted) return;
    const items = reply?.items ?? [];
    notifyNewNotifications(items);
    setNotificationsState({ items, unread: reply?.unread ?? 0 });
  } catch {
    // Offline, signed out elsewhere, or an odd reply.
  }
}

/** A window that nobody looks at asks only when it is told of a new one. */
export function followNotifications(): () => void {
  const stopAsking = whileWatched(fetchNotifications);
  const channel = openLiveChannel({
    requestTicket: () => cloudRequest("/v1/notifications/live/ticket", { method: "POST", body: {} }),
    onMessage: ({ type }) => {
      if (type === "notice") void fetchNotifications();
    },
    // What came while there was no connection.
    onOpenChange: (isOpen) => {
      if (isOpen) void fetchNotifications();
    },
    retry: { jitter: 0.3, stopOnRefusedTicket: true },
  });
  return () => {
    stopAsking();
    channel.close();
  };
}

function notifyNewNotifications(items: readonly NotificationItem[]): void {
  const seen = lastSeen.get();
  const times = items.map((item) => Date.parse(item.created_at)).filter(Number.isFinite);
  lastSeen.set(Math.max(seen ?? Date.now(), ...times));
  const desktop = getDesktopBridge()?.notify;
  if (!desktop && typeof Notification === "undefined") return;
  for (const item of freshUnreadNotifications(items, seen).slice(-MOST_ANNOUNCED)) {
    try {
      if (desktop) void desktop.show({ title: item.title, body: item.body }).catch(() => {});
      else new Notification(item.title, { body: item.body, tag: item.id });
    } catch {
      // The page may not show notices; the bell still does.
    }
  }
}

/** The unread notifications that came after the mark, oldest first. Without a mark none is new. */
export function freshUnreadNotifications(
  items: readonly NotificationItem[],
  mark: number | null,
): NotificationItem[] {
  if (mark === null) return [];
  return items
    .filter((item) => !item.read_at && Date.parse(item.created_at) > mark)
    .sort((a, b) => Date.parse(a.created_at) - Date.parse(b.created_at));
}

export async function markNotificationsRead(which: readonly string[] | "all"): Promise<void> {
  if (!controlPlaneToken()) return;
  await cloudRequest("/v1/notifications/read", {
    method: "POST",
    // What has come since the list was read isn't in it.
    body: which === "all" ? { all: true, until: state.items[0]?.created_at } : { ids: which },
    errorText: (status) => `could not mark read (${status})`,
  });
  const now = new Date().toISOString();
  const items = state.items.map((item) =>
    !item.read_at && (which === "all" || which.includes(item.id)) ? { ...item, read_at: now } : item,
  );
  setNotificationsState({ items, unread: items.filter((item) => !item.read_at).length });
}
