/*
 * Serves the billing routes of the control plane: JSON under /v1/billing for usage and its
 * settings, and HTML pages under /checkout for buying credits. A purchase takes three steps: a
 * POST stores an amount with an expiry and answers with a link, the linked page shows the balance
 * before and after, and the form on it books the credits and deletes the checkout. Whatever
 * changes a tenant's billing asks for requireOwner first, while looking at the pools or at the
 * checkout page doesn't. The two settings routes answer with fresh usagePools, so a client sees
 * the new state without asking again.
 */
import { html } from "hono/html";
import { z } from "zod";
import { formatUsd } from "../../src/lib/format/money.ts";
import { requireSession } from "../accounts/session.ts";
import type { Group } from "../group.ts";
import { notify } from "../notifications/notifications.ts";
import { requireOwner } from "../rights/roles.ts";
import { audit } from "../shared/audit.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
import { noticePage, page } from "../shared/page.ts";
import { valid } from "../shared/validation.ts";
import { modelUseMigrations } from "./modelUse.ts";
import { billingMigrations, billingOf, usagePools } from "./usage.ts";

/**
 * A missing limit and an explicit null both arrive as null, which the update reads as "keep what
 * is stored". A limit of 0 is a real one: on-demand usage of 0 is not below 0, so requireBudget
 * refuses.
 */
const onDemand = z.object({ enabled: z.boolean(), limit_usd: z.number().min(0).nullable().default(null) });
const checkout = z.object({ amount_usd: z.number().min(1).max(10_000) });
/**
 * Threshold and amount are required only for switching on; switching off needs no more than the
 * flag.
 */
const topup = z.discriminatedUnion("enabled", [
  z.object({ enabled: z.literal(false) }),
  z.object({
    enabled: z.literal(true),
    threshold_usd: z.number().min(1, "Threshold must be $1–$500.").max(500, "Threshold must be $1–$500."),
    amount_usd: z
      .number()
      .min(10, "Top-up amount must be $10–$500.")
      .max(500, "Top-up amount must be $10–$500."),
  }),
]);

const CHECKOUT_MS = 60 * 60_000;

export const billingGroup: Group = {
  migrations: [billingMigrations, modelUseMigrations],
  mount(app, { db, settings, address }) {
    app.get("/v1/billing/pools", (c) => c.json(usagePools(db, settings, c.var.account.tenantId)));

    app.post("/v1/billing/on-demand", valid("json", onDemand), (c) => {
      const { account } = c.var;
      requireOwner(account);
      const { enabled, limit_usd } = c.req.valid("json");
      // Called for its side effect: it creates the tenant's row when there is none. Without it,
      // the UPDATE would match nothing for a new tenant and the setting would be lost without an
      // error.
      billingOf(db, account.tenantId);
      // No limit in the request leaves the present one.
      db.run(
        "UPDATE billing SET on_demand = ?, limit_usd = coalesce(?, limit_usd) WHERE tenant_id = ?",
        enabled ? 1 : 0,
        limit_usd,
        account.tenantId,
      );
      audit(db, account, "switched", `on-demand usage ${enabled ? "on" : "off"}`);
      return c.json(usagePools(db, settings, account.tenantId));
    });

    app.put("/v1/billing/credits/auto-topup", valid("json", topup), (c) => {
      const { account } = c.var;
      requireOwner(account);
      const body = c.req.valid("json");
      billingOf(db, account.tenantId);
      // Switching off passes null for both amounts, so coalesce keeps the stored ones for the next
      // time it is switched on.
      db.run(
        `UPDATE billing SET topup = ?, topup_threshold_usd = coalesce(?, topup_threshold_usd),
         topup_amount_usd = coalesce(?, topup_amount_usd) WHERE tenant_id = ?`,
        body.enabled ? 1 : 0,
        body.enabled ? body.threshold_usd : null,
        body.enabled ? body.amount_usd : null,
        account.tenantId,
      );
      audit(db, account, "switched", `automatic top-up ${body.enabled ? "on" : "off"}`);
      return c.json(usagePools(db, settings, account.tenantId));
    });

    app.post("/v1/billing/credits/checkout", valid("json", checkout), (c) => {
      const { account } = c.var;
      requireOwner(account);
      const id = newId("chk");
      const { amount_usd } = c.req.valid("json");
      // This sweep covers all tenants, but only tidies up: openCheckout compares the expiry
      // itself.
      db.run("DELETE FROM checkouts WHERE expires_at < ?", Date.now());
      db.run(
        "INSERT INTO checkouts VALUES (?, ?, ?, ?)",
        id,
        account.tenantId,
        amount_usd,
        Date.now() + CHECKOUT_MS,
      );
      return c.json({ url: `${address()}/checkout/${id}` });
    });

    // An unknown id, an expired checkout and one of another tenant all end in the same 404, so the
    // answer doesn't tell them apart.
    const openCheckout = (id: string, tenantId: string) => {
      const found = db.get<{ amount_usd: number }>(
        "SELECT amount_usd FROM checkouts WHERE id = ? AND tenant_id = ? AND expires_at > ?",
        id,
        tenantId,
        Date.now(),
      );
      if (!found) throw failure(404, "This checkout is finished or has expired. Start again in Tarnwick.");
      return found.amount_usd;
    };

    // Hono runs handlers in the order of their registration, so the session check has to stand
    // before the two checkout routes, which read c.var.account.
    app.use("/checkout/*", requireSession(db));
    app.get("/checkout/:id", (c) => {
      const amount = openCheckout(c.req.param("id"), c.var.account.tenantId);
      const { credits_usd } = billingOf(db, c.var.account.tenantId);
      return c.html(
        page(
          { title: "Buy credits" },
          html`<h1>Add ${formatUsd(amount)} of credits</h1>
            <p class="muted">For ${c.var.account.tenantName}. Credits are used after the included usage and never expire.</p>
            <form class="card" method="post">
              <ul class="rows">
                <li><span>Balance now</span><span>${formatUsd(credits_usd)}</span></li>
                <li><strong>Balance afterwards</strong><strong>${formatUsd(credits_usd + amount)}</strong></li>
              </ul>
              <p class="note">This control plane is your own and takes no payment: confirming only books the credits.</p>
              <button class="primary wide">Add credits</button>
            </form>`,
        ),
      );
    });

    app.post("/checkout/:id", (c) => {
      const { account } = c.var;
      requireOwner(account);
      // Lookup, deletion and credit belong in one transaction. A form that is sent twice finds no
      // checkout the second time and gets the 404 instead of a second credit.
      const amount = db.transaction(() => {
        const booked = openCheckout(c.req.param("id"), account.tenantId);
        db.run("DELETE FROM checkouts WHERE id = ?", c.req.param("id"));
        billingOf(db, account.tenantId);
        // The sum is made in SQL from the balance as it is now, not from the one that the page
        // showed earlier.
        db.run(
          "UPDATE billing SET credits_usd = credits_usd + ? WHERE tenant_id = ?",
          booked,
          account.tenantId,
        );
        audit(db, account, "added", `${formatUsd(booked)} of credits`);
        return booked;
      });
      // Reached only after the booking, because a failed lookup throws out of the transaction.
      notify(db, account.id, { title: `${formatUsd(amount)} of credits added` });
      return c.html(
        noticePage(
          "Credits added",
          `${formatUsd(amount)} were added. Go back to Tarnwick and refresh your usage.`,
        ),
      );
    });
  },
};
