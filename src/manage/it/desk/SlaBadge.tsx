/*
 * Shows at most one tag for an issue, chosen by the first condition that applies.
 */
import { Tag } from "../../../app/controls/Tag.tsx";
import type { ItIssue } from "../../../lib/manage/it.ts";

/**
 * The empty list of locales means the default locale of the runtime, and times appear in its time
 * zone.
 */
const slaTime = new Intl.DateTimeFormat([], { weekday: "short", hour: "2-digit", minute: "2-digit" });
export const formatSlaTime = (time: string): string => slaTime.format(new Date(time));

/** What whoever waits for the issue is owed next. */
export function SlaBadge({ issue: { sla, status } }: { issue: Pick<ItIssue, "sla" | "status"> }) {
  if (!sla || status === "done" || status === "cancelled") return null;
  // Comes before the overdue check, so an issue that missed both without a reply shows the missing
  // reply.
  if (sla.response_breached && !sla.responded_at) return <Tag tone="fail">SLA: no reply in time</Tag>;
  if (sla.resolution_breached) return <Tag tone="fail">SLA: overdue</Tag>;
  return sla.responded_at ? null : <Tag>reply by {formatSlaTime(sla.respond_by)}</Tag>;
}
