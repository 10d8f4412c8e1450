import { formatDateTime } from "../../../lib/format/time.ts";
import { nextScheduledTime } from "./schedule.ts";

/** When it runs next, or what to write when that can't be told. */
export function scheduleNote(schedule: string): string {
  const next = nextScheduledTime(schedule, new Date());
  return next
    ? `Runs next ${formatDateTime(next.getTime())}.`
    : "This never runs: write it like “every weekday at 9am”, “monday at 8:30” or “every 2 hours”.";
}
