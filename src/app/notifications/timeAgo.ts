/** "just now", "5m", "3h", "2d". */
export function shortTimeAgo(time: string | number, now = Date.now()): string {
  // A time ahead of `now` counts as zero seconds and so reads "just now".
  const seconds = Math.max(0, (now - new Date(time).getTime()) / 1000);
  if (seconds < 60) return "just now";
  // Rounded down: 119 seconds are still "1m".
  if (seconds < 3600) return `${Math.floor(seconds / 60)}m`;
  if (seconds < 86_400) return `${Math.floor(seconds / 3600)}h`;
  return `${Math.floor(seconds / 86_400)}d`;
}
