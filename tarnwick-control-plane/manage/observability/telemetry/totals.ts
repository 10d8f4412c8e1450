import type { Database } from "../../../shared/database.ts";
import { type Amount, difference, partOf, type Reading } from "./readings.ts";
import { MINUTE } from "./times.ts";

/** A program that began to count longer ago, and that was never heard of, counted before anybody watched. */
const FRESH = 10 * MINUTE;

/** After days away each total would become thousands of readings. */
const MOST_PARTS = 60;

/** A program that ends delivers once more, right after the last time. */
const SHORTEST_PAUSE = 10_000;

/** The number of deliveries that usually come in that time. */
const countDeliveries = (time: number, pause: number | null): number =>
  pause === null ? 1 : Math.min(MOST_PARTS, Math.max(1, Math.round(time / Math.max(pause, SHORTEST_PAUSE))));

/**
 * Answers what each reading adds. Most senders deliver totals since their start: these become differences to the same
 * total's previous delivery. What gathered while none arrived didn't happen all at once: it is spread over that time.
 */
export function takeDifferences(db: Database, tenant: string, readings: Reading[], now: number): Reading[] {
  const senders = new Set(readings.flatMap(({ total }) => total?.sender ?? []));
  const known = new Set(
    [...senders].filter((sender) =>
      db.get("SELECT 1 FROM totals WHERE tenant = ? AND sender = ? LIMIT 1", tenant, sender),
    ),
  );
  return readings.flatMap((reading) => {
    const { total, at } = reading;
    if (!total) return reading;
    const { sender, series, since, isOffset } = total;
    const previous = db.get<{ at: number; amount: string; pause: number | null }>(
      "SELECT at, amount, pause FROM totals WHERE tenant = ? AND sender = ? AND series = ? AND since = ?",
      tenant,
      sender,
      series,
      since,
    );
    // Sent again, because the answer got lost.
    if (previous && at <= previous.at) return [];
    const amount: Amount = { sum: reading.sum, spread: reading.spread };
    const time = previous ? at - previous.at : 0;
    const parts = previous ? countDeliveries(time, previous.pause) : 1;
    db.run(
      "INSERT OR REPLACE INTO totals (tenant, sender, series, since, at, seen, amount, pause) VALUES (?, ?, ?, ?, ?, ?, ?, ?)",
      tenant,
      sender,
      series,
      since,
      at,
      now,
      JSON.stringify(amount),
      previous ? time / parts : null,
    );
    if (previous) {
      const added = difference(amount, JSON.parse(previous.amount) as Amount) ?? amount;
      if (added.spread?.count === 0) return [];
      const part = partOf(added, parts);
      return Array.from({ length: parts }, (_, index) => ({
        ...reading,
        ...part,
        at: previous.at + (time / parts) * (index + 1),
      }));
    }
    const isWatchedSinceStart = !isOffset && (known.has(sender) || since > now - FRESH);
    return isWatchedSinceStart ? reading : [];
  });
}
