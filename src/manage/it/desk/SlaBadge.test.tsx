// @vitest-environment jsdom
import { render } from "@testing-library/react";
import { expect, test } from "vitest";
import type { IssueSla, IssueStatus } from "../../../lib/manage/it.ts";
import { SlaBadge } from "./SlaBadge.tsx";

const time = "2025-03-03T09:00:00Z";
/**
 * The base that each case overlays with its own fields: no reply yet and nothing missed.
 */
const onTime: IssueSla = {
  respond_by: time,
  resolve_by: time,
  responded_at: null,
  response_breached: false,
  resolution_breached: false,
};
const late = { response_breached: true, resolution_breached: true };

// Only the start of the reply text is matched, since weekday and time depend on locale and time
// zone. The fifth case shows that a late reply no longer counts once it was given.
test.each<[IssueStatus, Partial<IssueSla> | null, RegExp]>([
  ["todo", null, /^$/],
  ["todo", {}, /^reply by \w+/],
  ["todo", late, /^SLA: no reply in time$/],
  ["in_review", { ...late, responded_at: time }, /^SLA: overdue$/],
  ["todo", { response_breached: true, responded_at: time }, /^$/],
  ["done", late, /^$/],
  ["cancelled", late, /^$/],
])("%s with %o says %s", (status, sla, text) => {
  // A null sla is passed on as null and not filled up from the base.
  const { container } = render(<SlaBadge issue={{ status, sla: sla && { ...onTime, ...sla } }} />);
  expect(container.textContent).toMatch(text);
});
