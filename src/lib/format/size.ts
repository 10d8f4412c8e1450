/** Sizes of files as people read them. */

const UNITS = ["B", "KB", "MB", "GB", "TB"] as const;
type Unit = (typeof UNITS)[number];

/** "512 B", "24 KB", "1.4 MB". */
export const formatFileSize = (bytes: number): string =>
  inUnits(bytes > 1024 && bytes < 1024 ** 2 ? Math.ceil(bytes / 1024) * 1024 : bytes, (_size, unit) =>
    unit === "KB" ? 0 : 1,
  );

/** For a size that stands alone, with a decimal where it matters: "1.5 KB", "23 MB". */
export const formatByteSize = (bytes: number): string => inUnits(bytes, (size) => (size < 10 ? 1 : 0));

function inUnits(bytes: number, decimals: (size: number, unit: Unit) => number): string {
  let size = bytes;
  let step = 0;
  while (size >= 1024 && step < UNITS.length - 1) {
    size /= 1024;
    step++;
  }
  const unit = UNITS[step] as Unit;
  return `${unit === "B" ? size : size.toFixed(decimals(size, unit))} ${unit}`;
}
