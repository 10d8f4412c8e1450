import type { Database } from "../../../shared/database.ts";
import { type Amount, difference, type Reading } from "./readings.ts";

/** A program that began to count longer ago, and that was never heard of, counted before anybody watched. */
const FRESH = 10 * 60_000;

/**
 * Answers what each reading adds. Most senders deliver totals since their start: these become differences to the same
 * total's previous delivery.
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
    const { sender, series, since } = total;
    const previous = db.get<{ at: number; amount: string }>(
      "SELECT at, amount FROM totals WHERE tenant = ? AND sender = ? AND series = ? AND since = ?",
      tenant,
      sender,
      series,
      since,
    );
    // Sent again, because the answer got lost.
    if (previous && at <= previous.at) return [];
    const amount: Amount = { sum: reading.sum, spread: reading.spread };
    db.run(
      "INSERT OR REPLACE INTO totals (tenant, sender, series, since, at, seen, amount) VALUES (?, ?, ?, ?, ?, ?, ?)",
      tenant,
      sender,
      series,
      since,
      at,
      now,
      JSON.stringify(amount),
    );
    if (previous) {
      const added = difference(amount, JSON.parse(previous.amount) as Amount) ?? amount;
      return added.spread?.count === 0 ? [] : { ...reading, ...added };
    }
    const isWatchedSinceStart = since < at && (known.has(sender) || since > now - FRESH);
    return isWatchedSinceStart ? reading : [];
  });
}
