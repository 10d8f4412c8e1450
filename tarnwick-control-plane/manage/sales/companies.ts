/** Companies and their people. */
import { parse } from "tldts";
import type { SalesAccount, SalesContact } from "../../../src/lib/manage/sales.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { holdsAll } from "../../shared/searchWords.ts";

/**
 * Deleting a company keeps its contacts, without a company, but removes the activities logged on
 * it. `deal_id` has no foreign key, so `deleteDeal` has to remove a deal's activities itself. Some
 * inserts into accounts and contacts name no columns and depend on the order given here.
 */
export const salesMigrations: Migrations = {
  group: "sales",
  steps: [
    `CREATE TABLE sales_accounts (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       name TEXT NOT NULL,
       -- "" when it isn't known
       domain TEXT NOT NULL COLLATE NOCASE,
       created_at TEXT NOT NULL
     );
     CREATE INDEX sales_accounts_by_domain ON sales_accounts (tenant_id, domain);
     CREATE TABLE sales_contacts (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       account_id TEXT REFERENCES sales_accounts (id) ON DELETE SET NULL,
       name TEXT NOT NULL,
       title TEXT NOT NULL,
       email TEXT NOT NULL COLLATE NOCASE,
       created_at TEXT NOT NULL
     );
     CREATE UNIQUE INDEX sales_contacts_by_email ON sales_contacts (tenant_id, email) WHERE email <> '';
     CREATE TABLE sales_activities (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       -- What it is about; each may be missing
       deal_id TEXT,
       contact_id TEXT REFERENCES sales_contacts (id) ON DELETE CASCADE,
       account_id TEXT REFERENCES sales_accounts (id) ON DELETE CASCADE,
       kind TEXT NOT NULL,
       body TEXT NOT NULL,
       done INTEGER NOT NULL DEFAULT 0,
       -- Whoever entered it: a person or an agent
       user_id TEXT,
       agent_id TEXT,
       created_at TEXT NOT NULL
     );
     CREATE INDEX sales_activities_by_deal ON sales_activities (deal_id);
     CREATE INDEX sales_activities_by_contact ON sales_activities (contact_id);
     CREATE INDEX sales_activities_by_account ON sales_activities (account_id);`,
    "CREATE INDEX sales_contacts_by_account ON sales_contacts (account_id);",
  ],
};

/**
 * Ends in its condition so that callers can add `AND …` or an order; the tenant is the first
 * value.
 */
const COMPANY = "SELECT id, name, domain FROM sales_accounts WHERE tenant_id = ?";

/**
 * The search runs here and not in SQL, over name and domain together. The line break keeps the end
 * of one from forming a word with the start of the other.
 */
export const listCompanies = (db: Database, { tenantId }: Account, search = ""): SalesAccount[] =>
  db
    .all<SalesAccount>(`${COMPANY} ORDER BY name COLLATE NOCASE, id`, tenantId)
    .filter(({ name, domain }) => holdsAll(`${name}\n${domain}`, search));

/**
 * Also the tenant check for what is done with a company afterwards: `listContacts` and
 * `createContact` take it as it is. A company of another tenant gives the same 404 as a deleted
 * one.
 */
export function requireCompany(db: Database, { tenantId }: Account, id: string): SalesAccount {
  const company = db.get<SalesAccount>(`${COMPANY} AND id = ?`, tenantId, id);
  if (!company) throw failure(404, "This company doesn't exist any more.");
  return company;
}

/** `website`: its address in any form, or "". */
export function createCompany(db: Database, { tenantId }: Account, name: string, website: string): void {
  const { domain } = parse(website);
  // An empty website is fine, but text without a registrable domain, such as "acme", is refused.
  if (website && !domain) throw failure(422, "Write the website's domain, such as example.com.");
  // Companies without a domain skip this check, so there can be many of them, also with the same
  // name.
  const known = domain && db.get<SalesAccount>(`${COMPANY} AND domain = ?`, tenantId, domain);
  if (known) throw failure(409, `${known.name} has this domain already.`);
  const now = new Date().toISOString();
  db.run(
    "INSERT INTO sales_accounts VALUES (?, ?, ?, ?, ?)",
    newId("company"),
    tenantId,
    name,
    domain ?? "",
    now,
  );
}

/**
 * Unlike `COMPANY`, it has no condition on the tenant. Those who use it need an id that was found
 * within the tenant.
 */
const CONTACT = "SELECT id, name, title, email FROM sales_contacts";

export const listContacts = (db: Database, companyId: string): SalesContact[] =>
  db.all(`${CONTACT} WHERE account_id = ? ORDER BY name COLLATE NOCASE, id`, companyId);

/** By their companies. */
export const listAllContacts = (db: Database, { tenantId }: Account) =>
  db.all<SalesContact & { company: string }>(
    `SELECT c.id, c.name, c.title, c.email, a.name AS company
     FROM sales_contacts c JOIN sales_accounts a ON a.id = c.account_id WHERE a.tenant_id = ?
     ORDER BY a.name COLLATE NOCASE, a.id, c.name COLLATE NOCASE, c.id`,
    tenantId,
  );

/**
 * A deal without a contact passes null. In SQL nothing equals NULL, so the result is then
 * undefined, as for an unknown id.
 */
export const findContact = (db: Database, id: string | null): SalesContact | undefined =>
  db.get(`${CONTACT} WHERE id = ?`, id);

/**
 * The job title starts empty and is filled in by `setJob`.
 */
export function createContact(
  db: Database,
  company: SalesAccount,
  account: Account,
  name: string,
  email: string,
) {
  // The conflict clause has to repeat the condition of the partial index, or SQLite wouldn't match
  // the two. Contacts without an address are outside that index and never clash; for others a
  // clash adds no row and the count is 0.
  const added = db.run(
    `INSERT INTO sales_contacts VALUES (?, ?, ?, ?, '', ?, ?)
     ON CONFLICT (tenant_id, email) WHERE email <> '' DO NOTHING`,
    newId("contact"),
    account.tenantId,
    company.id,
    name,
    email,
    new Date().toISOString(),
  );
  // Addresses are unique within the tenant, so the existing contact may belong to another company.
  if (added === 0) throw failure(409, `There is already a contact with the address ${email}.`);
}

/**
 * Checks the tenant and fails if there is no such contact, where `findContact` does neither.
 * `account_id` is null for a contact without a company.
 */
export function requireContact(db: Database, { tenantId }: Account, id: string) {
  const contact = db.get<{ id: string; account_id: string | null }>(
    "SELECT id, account_id FROM sales_contacts WHERE tenant_id = ? AND id = ?",
    tenantId,
    id,
  );
  if (!contact) throw failure(404, "This contact doesn't exist any more.");
  return contact;
}

/**
 * Goes by the id alone, so the contact has to be looked up within the tenant before, as
 * `requireContact` does.
 */
export const setJob = (db: Database, contactId: string, title: string) =>
  db.run("UPDATE sales_contacts SET title = ? WHERE id = ?", title, contactId);
