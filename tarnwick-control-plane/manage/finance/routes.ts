/*
 * Connects the paths for spend requests and budgets with the functions that do the work, after
 * checking input and roles. Bodies and queries pass a schema first, so the handlers read values
 * that are already trimmed and filled with defaults. Rules that need only the caller's role are
 * checked here. Those that depend on the request itself, such as who may decide or cancel, are
 * left to the called functions, which read it from the database.
 */
import { z } from "zod";
import { formatUsd } from "../../../src/lib/format/money.ts";
import { SPEND_KINDS, SPEND_SCOPES, type SpendList } from "../../../src/lib/manage/finance.ts";
import { NEWEST } from "../../../src/lib/newest.ts";
import type { Group } from "../../group.ts";
import { can, requireRole } from "../../rights/roles.ts";
import { audit } from "../../shared/audit.ts";
import { valid } from "../../shared/validation.ts";
import {
  describeSpend,
  listBudgetNames,
  listBudgets,
  requireBudget,
  saveBudget,
  summarize,
} from "./budgets.ts";
import {
  cancelSpend,
  countSpend,
  createSpend,
  decideSpend,
  listOwnSpend,
  listSpend,
  listToDecide,
  paySpend,
  spendMigrations,
} from "./spend.ts";

/**
 * Used for requests and budgets alike. The minimum is one cent, so rounding to cents never gives
 * 0, and the maximum is 1e14 in cents, which a number still holds exactly.
 */
const amount = z.number().min(0.01, "The amount has to be above 0.").max(1e12, "The amount is too high.");
/**
 * A day that is left out and one given as null both arrive as null.
 */
const day = z.iso.date("Write the date as 2026-12-31.").nullable().default(null);
/**
 * Texts are trimmed before their length is checked, so a title of blanks alone is refused.
 */
const newSpend = z.object({
  kind: z.enum(SPEND_KINDS),
  title: z.string().trim().min(1, "Say what the money is for.").max(200, "The text is too long."),
  vendor: z.string().trim().max(200, "The vendor's name is too long.").default(""),
  amount,
  budget_id: z.string().nullable().default(null),
  spent_on: day,
  due_on: day,
});
const decision = z.object({
  decision: z.enum(["approve", "reject"]),
  note: z.string().trim().max(2000, "The note is too long.").default(""),
});
const newBudget = z.object({
  name: z.string().trim().min(1, "Give the budget a name.").max(200, "The name is too long."),
  amount,
  /** What the writer had read; null for a budget that wasn't there. */
  read: z.object({ amount: z.number().nullable() }).optional(),
});
/**
 * Query values arrive as texts, hence the coercion of the number.
 */
const chosen = z.object({
  scope: z.enum(SPEND_SCOPES).default("mine"),
  newest: z.coerce.number().int().positive().default(NEWEST),
});

/**
 * The migrations of spend.ts create the table of budgets too, so this one entry covers both.
 */
export const financeGroup: Group = {
  migrations: [spendMigrations],
  mount(app, { db }) {
    // Open without the finance role, since it tells callers whether they have it.
    app.get("/v1/manage/finance/settings", (c) => c.json({ is_finance: can(db, c.var.account, "finance") }));

    app.get("/v1/manage/finance/summary", (c) => {
      requireRole(db, c.var.account, "finance");
      return c.json(summarize(db, c.var.account));
    });

    app.get("/v1/manage/finance/requests", valid("query", chosen), (c) => {
      const { account } = c.var;
      const { scope, newest } = c.req.valid("query");
      // The other two scopes need no role check because their queries limit themselves: one to the
      // caller's own requests, the other to those the caller may decide about.
      if (scope === "all") requireRole(db, account, "finance");
      // The lists for "mine" and "to_approve" don't take the third argument, so the limit of
      // newest applies to "all" alone.
      const list = { mine: listOwnSpend, to_approve: listToDecide, all: listSpend }[scope];
      const requests = list(db, account, newest).map((spend) => describeSpend(db, account, spend));
      // Counts what the list left out: with four requests in the workspace and three listed, it is
      // 1.
      const earlier = scope === "all" ? countSpend(db, account) - requests.length : 0;
      return c.json({ requests, earlier } satisfies SpendList);
    });

    app.post("/v1/manage/finance/requests", valid("json", newSpend), (c) => {
      const { account } = c.var;
      const spend = c.req.valid("json");
      // The foreign key would accept a budget of any tenant, so whether it belongs to this one has
      // to be checked before the insert.
      if (spend.budget_id) requireBudget(db, account, spend.budget_id);
      // Described after the insert, so over_budget already takes the new request into account.
      return c.json(describeSpend(db, account, createSpend(db, account, spend)), 201);
    });

    app.post("/v1/manage/finance/requests/:id/decide", valid("json", decision), (c) => {
      const { decision, note } = c.req.valid("json");
      decideSpend(db, c.var.account, c.req.param("id"), decision, note);
      return c.json({});
    });

    app.post("/v1/manage/finance/requests/:id/pay", (c) => {
      // paySpend checks only that the caller may see the request and that it is approved. Without
      // this line, requesters could mark their own approved requests as paid.
      requireRole(db, c.var.account, "finance");
      paySpend(db, c.var.account, c.req.param("id"));
      return c.json({});
    });

    app.post("/v1/manage/finance/requests/:id/cancel", (c) => {
      cancelSpend(db, c.var.account, c.req.param("id"));
      return c.json({});
    });

    app.get("/v1/manage/finance/budgets", (c) => {
      const { account } = c.var;
      // The same path serves both groups: amounts and use for finance, names and ids for those who
      // only pick a budget.
      const list = can(db, account, "finance") ? listBudgets : listBudgetNames;
      return c.json({ budgets: list(db, account) });
    });

    app.post("/v1/manage/finance/budgets", valid("json", newBudget), (c) => {
      const { account } = c.var;
      const { name, amount, read } = c.req.valid("json");
      requireRole(db, account, "finance");
      // Saved before it is audited, so a save that is refused as a conflict leaves no entry.
      saveBudget(db, account, name, amount, read);
      audit(db, account, "set", `the budget “${name}”`, `${formatUsd(amount)} a month`);
      return c.json({}, 201);
    });
  },
};
