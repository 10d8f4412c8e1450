/*
 * Shows how much of the drive's quota is used, with the trash's share in a tip. The listing is not
 * read: its identity is what makes the effect ask for the usage again.
 */
import { useEffect } from "react";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { formatFileSize } from "../../lib/format/size.ts";
import { type DriveListing, getDriveUsage } from "./client.ts";

/**
 * The comparison is strict: with a quota of 1000 bytes, 900 used is still normal and 901 gets
 * `is-full`.
 */
const ALMOST_FULL = 0.9;

/** Asked again with every new listing. */
export function DriveUsageText({ listing }: { listing: DriveListing | undefined }) {
  const { data: usage, reload } = useCloudQuery(["drive-usage"], getDriveUsage);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new listing is the reason to ask
  useEffect(() => void reload(), [listing]);
  // Nothing is drawn until there is an answer to read the numbers from.
  if (!usage) return null;
  const { used_bytes, quota_bytes, trash_bytes } = usage;
  return (
    <span
      className={`drive-usage ${used_bytes > ALMOST_FULL * quota_bytes ? "is-full" : ""}`}
      data-tip={trash_bytes ? `${formatFileSize(trash_bytes)} is in the trash and still counts` : undefined}
    >
      {formatFileSize(used_bytes)} of {formatFileSize(quota_bytes)}
    </span>
  );
}
