/*
 * Draws a bell with an unread badge and, while it is open, a popup that lists the notifications.
 * The items and the unread number come from the feed service through `useStored`; the component
 * itself keeps only whether the popup is open. Opening it asks the service for a fresh list, and
 * clicking a row or the button in the header sends a read mark back.
 */
import { useRef, useState } from "react";
import { formatShortAge } from "../../lib/format/time.ts";
import {
  fetchNotifications,
  getNotificationsState,
  markNotificationsRead,
  type NotificationItem,
  subscribeNotifications,
} from "../../services/notifications/feed.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import { Button, IconButton } from "../controls/Button.tsx";
import { Popup } from "../popup/Popup.tsx";
import { useStored } from "../useStored.ts";
import "./notificationBell.css";

/** The account's notifications. */
export function NotificationBell() {
  const { items, unread } = useStored(subscribeNotifications, getNotificationsState);
  // The server counts no further.
  const count = unread > 99 ? "99+" : unread;
  const [open, setOpen] = useState(false);
  // The popup is anchored to this button, so it needs the element itself.
  const bell = useRef<HTMLButtonElement>(null);
  return (
    <>
      <IconButton
        ref={bell}
        icon="bell"
        label={
          unread > 0 ? `${count} unread ${unread === 1 ? "notification" : "notifications"}` : "Notifications"
        }
        active={open}
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => {
          // `open` keeps the value of this render even after the setter has run, so the check
          // below holds just when the click opens the popup, not when it closes it.
          setOpen(!open);
          // The last look may be a minute old.
          if (!open) void fetchNotifications();
        }}
      >
        {unread > 0 && <span className="nb-badge">{count}</span>}
      </IconButton>
      {open && (
        <Popup
          anchor={bell}
          placement={{ shift: -8 }}
          onClose={() => setOpen(false)}
          role="dialog"
          aria-label="Notifications"
          className="nb-popover"
        >
          <header className="nb-head">
            <strong>Notifications</strong>
            <Button variant="quiet" disabled={unread === 0} onClick={() => markRead("all")}>
              Mark all read
            </Button>
          </header>
          {items.length === 0 && <p className="nb-empty">You're all caught up.</p>}
          {items.map((item) => (
            <NotificationRow key={item.id} item={item} onOpened={() => setOpen(false)} />
          ))}
        </Popup>
      )}
    </>
  );
}

/** An item that could not be marked stays unread until a later fetch says otherwise. */
const markRead = (which: readonly string[] | "all") => void markNotificationsRead(which).catch(() => {});

function NotificationRow({ item, onOpened }: { item: NotificationItem; onOpened(): void }) {
  const open = () => {
    // Not awaited, so the link opens without waiting for the mark and even if that request fails.
    // An item already read sends nothing.
    if (!item.read_at) markRead([item.id]);
    // Without a link a click only marks the item, and the popup stays open.
    if (!item.link) return;
    onOpened();
    void openExternalUrl(item.link);
  };
  return (
    <button type="button" className={`nb-item ${item.read_at ? "" : "is-unread"}`} onClick={open}>
      <span className="nb-title">{item.title}</span>
      <time dateTime={item.created_at}>{formatShortAge(item.created_at)}</time>
      {item.body && <span className="nb-body">{item.body}</span>}
    </button>
  );
}
