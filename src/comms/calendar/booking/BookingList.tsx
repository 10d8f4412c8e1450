/*
 * Loads and lists the bookings of one link, passing errors up to the parent instead of drawing
 * them.
 */
import { useEffect } from "react";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { formatDateTime } from "../../../lib/format/time.ts";
import { listBookings } from "../client.ts";

interface BookingListProps {
  pageId: string;
  onError(message: string | null): void;
}

export function BookingList({ pageId, onError }: BookingListProps) {
  // The page id is part of the key, so each link has its own cached bookings.
  const { data, error } = useCloudQuery(["bookings", pageId], (signal) => listBookings(pageId, signal));
  useEffect(() => onError(error), [error, onError]);
  // After a failed first load nothing is drawn, as the message appears through `onError`. Bookings
  // that are already loaded stay visible despite a later error.
  if (!data) return error ? null : <p>Loading…</p>;
  if (data.length === 0) return <p>No bookings yet.</p>;
  return (
    <ul className="booking-list selectable">
      {data.map(({ id, name, email, starts_at, cancelled, note }) => (
        <li key={id} className={cancelled ? "is-cancelled" : ""}>
          {formatDateTime(starts_at)} · {name}{" "}
          <small>
            {email}
            {cancelled && " · cancelled"}
          </small>
          {note && <p>{note}</p>}
        </li>
      ))}
    </ul>
  );
}
