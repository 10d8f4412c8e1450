/*
 * Connects the HR addresses to the functions for people, time off and checklists. Where a route
 * takes a body or typed query, it is validated first, and the handler then passes the account from
 * the context and the parsed values on. Role checks that hold for a whole route are made here,
 * while rules that depend on a single request, such as who may decide it, are left to the called
 * function. Holiday settings are the exception: they are merged, sorted and stored in the handler
 * itself.
 */
import { z } from "zod";
import { CHECKLIST_KINDS, type HrSettings, LEAVE_STATUSES, LEAVE_TYPES } from "../../../src/lib/manage/hr.ts";
import type { Group } from "../../group.ts";
import { can, requireRole } from "../../rights/roles.ts";
import { audit } from "../../shared/audit.ts";
import { joinChanges, withRead } from "../../shared/joinChanges.ts";
import { valid } from "../../shared/validation.ts";
import { checklistMigrations, listChecklists, startChecklist, toggleItem } from "./checklists.ts";
import {
  cancelLeave,
  decideLeave,
  holidays,
  holidaysOf,
  leaveBalance,
  leaveMigrations,
  listLeave,
  requestLeave,
} from "./leave.ts";
import { listHrPeople, peopleMigrations } from "./people.ts";

/**
 * Lets only ISO days through, which the later comparisons of dates as text depend on.
 */
const date = z.iso.date("Write the date as 2026-12-31.");
const note = z.string().trim().max(2000, "The note is too long.").default("");
/**
 * Checks each field by itself. Whether the days fit together, or a half day spans several, is
 * checked in requestLeave.
 */
const newLeave = z.object({
  type: z.enum(LEAVE_TYPES),
  starts_on: date,
  ends_on: date,
  note,
  half_day: z.enum(["am", "pm"]).nullable().default(null),
});
const listed = z.object({
  scope: z.enum(["mine", "team", "all"]).default("mine"),
  status: z.enum(LEAVE_STATUSES).optional(),
});
const decision = z.object({ approve: z.boolean(), note });
/**
 * Both ways to name the person are optional here; startChecklist refuses the request if neither
 * gives a name.
 */
const newChecklist = z.object({
  kind: z.enum(CHECKLIST_KINDS),
  subject_user_id: z.string().optional(),
  subject_name: z.string().trim().max(200, "The name is too long.").optional(),
  starts_on: date.nullish(),
});

/**
 * Query values are text, and stringbool reads "false" as false where plain truthiness would make
 * it true. Left out, it stays undefined and the item is flipped.
 */
const ticked = z.object({ done: z.stringbool().optional() });

export const hrGroup: Group = {
  migrations: [peopleMigrations, leaveMigrations, checklistMigrations],
  mount(app, { db }) {
    // Open to members without the hr right too; is_hr tells the page whether this one may edit.
    app.get("/v1/manage/hr/settings", (c) => {
      const { account } = c.var;
      return c.json({
        ...holidaysOf.read(db, account.tenantId),
        is_hr: can(db, account, "hr"),
      } satisfies HrSettings);
    });

    app.put("/v1/manage/hr/settings", valid("json", withRead(holidays)), (c) => {
      const { account } = c.var;
      requireRole(db, account, "hr");
      // `read` is the list as the sender last saw it and is kept apart from what gets stored.
      const { read, ...sent } = c.req.valid("json");
      // Compares what was read, what is stored and what was sent. With nothing read, Founding day
      // stored and New Year sent, both remain.
      const joined = joinChanges(read, holidaysOf.read(db, account.tenantId), sent);
      // Sorted before writing, so that readers get the holidays in order of date.
      const list = joined.holidays.sort((a, b) => a.date.localeCompare(b.date));
      holidaysOf.write(db, account.tenantId, { holidays: list });
      audit(db, account, "changed", "the company holidays");
      return c.json({ holidays: list, is_hr: true } satisfies HrSettings);
    });

    app.get("/v1/manage/hr/people", (c) =>
      c.json({ people: listHrPeople(db, c.var.account, c.req.query("q")) }),
    );

    app.get("/v1/manage/hr/leave", valid("query", listed), (c) => {
      const { scope, status } = c.req.valid("query");
      // The other two scopes are narrowed to the account by their own query and need no role.
      if (scope === "all") requireRole(db, c.var.account, "hr");
      return c.json({ leave: listLeave(db, c.var.account, scope, status) });
    });

    app.get("/v1/manage/hr/leave/balance", (c) => c.json(leaveBalance(db, c.var.account)));

    app.post("/v1/manage/hr/leave", valid("json", newLeave), (c) =>
      c.json({ id: requestLeave(db, c.var.account, c.req.valid("json")) }, 201),
    );

    // Has no role check, because managers without the hr right decide too; decideLeave checks
    // against the single request.
    app.post("/v1/manage/hr/leave/:id/decide", valid("json", decision), (c) => {
      const { approve, note } = c.req.valid("json");
      decideLeave(db, c.var.account, c.req.param("id"), approve, note);
      return c.json({});
    });

    app.post("/v1/manage/hr/leave/:id/cancel", (c) => {
      cancelLeave(db, c.var.account, c.req.param("id"));
      return c.json({});
    });

    // Open checklists are the default: only the exact text "false" also brings the finished ones.
    app.get("/v1/manage/hr/checklists", (c) =>
      c.json({ checklists: listChecklists(db, c.var.account, c.req.query("open_only") !== "false") }),
    );

    app.post("/v1/manage/hr/checklists", valid("json", newChecklist), (c) => {
      requireRole(db, c.var.account, "hr");
      return c.json({ id: startChecklist(db, c.var.account, c.req.valid("json")) }, 201);
    });

    // Needs no hr right, as managers and IT have items as well. toggleItem keeps it within the
    // tenant.
    app.post("/v1/manage/hr/checklists/:id/items/:item/toggle", valid("query", ticked), (c) => {
      toggleItem(db, c.var.account, c.req.param("id"), c.req.param("item"), c.req.valid("query").done);
      return c.json({});
    });
  },
};
