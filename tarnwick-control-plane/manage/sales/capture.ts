/*
 * Logs a mail as an activity on the contact with its address and on a company. The contact is
 * looked up first, since a company they already have decides; otherwise the mail's domain leads to
 * one, which is added if need be. Contact and company are written before the activity, whose
 * foreign keys point to them, and all of it happens in one transaction. The activity names no
 * deal, so it shows up on the deals of that contact or company.
 */
import commonMailDomains from "email-providers/common.json" with { type: "json" };
import { parse } from "tldts";
import type { CapturedEmail, CaptureResult } from "../../../src/lib/manage/sales.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Database } from "../../shared/database.ts";
import { newId } from "../../shared/ids.ts";

interface Named {
  id: string;
  name: string;
}
interface Contact extends Named {
  account_id: string | null;
}

/** Puts a mail on the contact with its address and on their company, both of which may be new. */
export const captureEmail = (db: Database, account: Account, mail: CapturedEmail): CaptureResult =>
  db.transaction(() => {
    const { tenantId } = account;
    const now = new Date().toISOString();
    const known = db.get<Contact>(
      "SELECT id, name, account_id FROM sales_contacts WHERE tenant_id = ? AND email = ?",
      tenantId,
      mail.email,
    );
    // The contact's own company wins over the domain: whoever was put on another company stays
    // there. A known contact without one gets the domain's company now.
    const company = known?.account_id
      ? { ...requireCompany(db, known.account_id), isNew: false }
      : companyOf(db, tenantId, mail.email, now);
    const contact = known ?? { id: newId("contact"), name: mail.name.trim() || mail.email };
    // For a known contact the id clashes, and only the company is written; name, title and date
    // stay as they were.
    db.run(
      `INSERT INTO sales_contacts VALUES (?, ?, ?, ?, '', ?, ?)
       ON CONFLICT (id) DO UPDATE SET account_id = excluded.account_id`,
      contact.id,
      tenantId,
      company?.id ?? null,
      contact.name,
      mail.email,
      now,
    );
    db.run(
      `INSERT INTO sales_activities (id, tenant_id, contact_id, account_id, kind, body, user_id, created_at)
       VALUES (?, ?, ?, ?, 'email', ?, ?, ?)`,
      newId("act"),
      tenantId,
      contact.id,
      company?.id ?? null,
      `${mail.direction === "sent" ? "Sent" : "Received"}: ${mail.subject || "(no subject)"}\n\n${mail.excerpt}`,
      account.id,
      now,
    );
    return {
      contact: { id: contact.id, name: contact.name },
      account: company && { id: company.id, name: company.name },
      created_contact: !known,
      created_account: company?.isNew ?? false,
    };
  });

/**
 * The cast holds because deleting a company sets `account_id` of its contacts to NULL. The tenant
 * isn't checked, so the id has to come from a contact found within it.
 */
const requireCompany = (db: Database, id: string) =>
  db.get<Named>("SELECT id, name FROM sales_accounts WHERE id = ?", id) as Named;

/**
 * Without this, people who merely use the same mail service would all land in one company named
 * after it.
 */
const PUBLIC_DOMAINS: ReadonlySet<string> = new Set(commonMailDomains);

/** By the domain of the address; null for one of a public mail service. */
function companyOf(db: Database, tenantId: string, email: string, now: string) {
  // "acme.co.uk" and "acme" for ann@mail.acme.co.uk
  const { domain, domainWithoutSuffix: label } = parse(email);
  if (!domain || !label || PUBLIC_DOMAINS.has(domain)) return null;
  // Nothing in the table keeps a domain unique, so the oldest company with it is taken.
  const known = db.get<Named>(
    "SELECT id, name FROM sales_accounts WHERE tenant_id = ? AND domain = ? ORDER BY created_at",
    tenantId,
    domain,
  );
  if (known) return { ...known, isNew: false };
  const id = newId("company");
  const name = label.charAt(0).toUpperCase() + label.slice(1);
  db.run("INSERT INTO sales_accounts VALUES (?, ?, ?, ?, ?)", id, tenantId, name, domain, now);
  return { id, name, isNew: true };
}
