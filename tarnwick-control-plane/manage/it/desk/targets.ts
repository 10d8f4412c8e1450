/*
 * Turns a project's reply and solution targets into deadlines for its issues and tells whether
 * they were missed. The desk is read once per call, and the function it returns reuses those
 * settings and one working clock for many issues.
 */
import type { IssueSla } from "../../../../src/lib/manage/it.ts";
import type { Database } from "../../../shared/database.ts";
import type { Issue } from "../issues.ts";
import { readDesk } from "./settings.ts";
import { workingClock } from "./workingHours.ts";

const HOUR_MS = 3600_000;
/**
 * Without an end the time still runs, so it is measured against now. Ending exactly at the
 * deadline is in time.
 */
const isOver = (until: number, endedAt: string | null): boolean =>
  (endedAt ? Date.parse(endedAt) : Date.now()) > until;

/** For issues of one project. Worked out anew each time, so that new targets count at once. */
export function slaOfProject(db: Database, projectId: string): (issue: Issue) => IssueSla | null {
  const { hours, sla } = readDesk(db, projectId);
  const add = workingClock(hours);
  return ({ type, priority, created_at, responded_at, closed_at }) => {
    if (type !== "request" && type !== "incident") return null;
    // With a target of [1, 8] and no working hours, an issue from 10:00 is due for a reply at
    // 11:00 and for its solution at 18:00.
    const [respondBy, resolveBy] = sla[priority].map((target) =>
      add(Date.parse(created_at), target * HOUR_MS),
    ) as [number, number];
    // An issue closed without a reply stops the reply clock at its closing, so it can't turn late
    // afterwards.
    return {
      respond_by: new Date(respondBy).toISOString(),
      resolve_by: new Date(resolveBy).toISOString(),
      responded_at,
      response_breached: isOver(respondBy, responded_at ?? closed_at),
      resolution_breached: isOver(resolveBy, closed_at),
    };
  };
}
