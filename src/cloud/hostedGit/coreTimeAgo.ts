import { formatDate } from "../../lib/format/time.ts";

/** "just now", "5m ago", "3h ago", "2d ago", then the date. Rounded to the nearest unit. */
export function coreTimeAgo(time: string | null | undefined, now = Date.now()): string {
  if (!time) return "never";
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return "unknown";
  const seconds = Math.round((now - date.getTime()) / 1000);
  if (seconds < 60) return "just now";
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.round(minutes / 60);
  if (hours < 24) return `${hours}h ago`;
  const days = Math.round(hours / 24);
  return days < 31 ? `${days}d ago` : formatDate(date.getTime());
}
