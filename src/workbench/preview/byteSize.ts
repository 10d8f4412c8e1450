/**
 * Turns a byte count into short text in steps of 1024: 1536 becomes "1.5 KB". TB is the last unit.
 */
const UNITS = ["KB", "MB", "GB", "TB"];

/** "512 B", "1.5 KB", "23 MB". */
export function formatByteSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  let size = bytes / 1024;
  let unit = 0;
  while (size >= 1024 && unit < UNITS.length - 1) {
    size /= 1024;
    unit++;
  }
  return `${size.toFixed(size < 10 ? 1 : 0)} ${UNITS[unit]}`;
}
