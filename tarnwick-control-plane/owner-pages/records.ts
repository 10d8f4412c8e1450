/** What the application shows about records of the business suites, but has no field for. */
import { html } from "hono/html";
import type { Account } from "../accounts/accounts.ts";
import type { App, Services } from "../group.ts";
import { changeAsset, listAssets } from "../manage/it/assets.ts";
import { listProjects, requireProject, setArchived } from "../manage/it/projects.ts";
import { listAllContacts, listCompanies, requireContact, setJob } from "../manage/sales/companies.ts";
import { changeDeal, isOpen, listDeals } from "../manage/sales/deals.ts";
import { can, requireRole } from "../rights/roles.ts";
import type { Database } from "../shared/database.ts";
import { type Html, page } from "../shared/page.ts";

/** A browser takes seconds for lists of thousands. */
const MOST_LISTED = 200;

/** The options, those that hold most of the searched words first. */
function options<T extends { id: string }>(
  records: readonly T[],
  labelOf: (record: T) => string,
  search: string,
): Html {
  // Splits at white space; match gives null for an empty search, which becomes an empty list.
  const words = search.toLowerCase().match(/\S+/g) ?? [];
  // Counts words that occur anywhere in the label, also inside a longer one: “29” is held by
  // “Person 2999”. Labels and words are both in lower case here, while the label shown keeps its
  // spelling.
  const listed = records.map((record) => {
    const label = labelOf(record);
    const text = label.toLowerCase();
    return { id: record.id, label, held: words.filter((word) => text.includes(word)).length };
  });
  // Sorting is stable, so records with equally many words keep the order they came in. Nothing is
  // filtered out: those without a match just move behind the others.
  if (words.length > 0) listed.sort((one, other) => other.held - one.held);
  // Cut after sorting, so that the best matches are among those kept.
  return html`${listed
    .slice(0, MOST_LISTED)
    .map(({ id, label }) => html`<option value="${id}">${label}</option>`)}`;
}

/**
 * The card that the three forms below share: a title, the fields and one button that posts to the
 * given path.
 */
const form = (title: string, action: string, fields: Html) => html`<section class="card">
  <h2>${title}</h2>
  <form method="post" action="${action}">${fields}<button>Save</button></form>
</section>`;

/**
 * Without the manager role the list stays empty, so the form disappears in the same way as for a
 * workspace without assets.
 */
function serialForm(db: Database, account: Account, search: string): Html | "" {
  const assets = can(db, account, "manager") ? listAssets(db, account) : [];
  if (assets.length === 0) return "";
  // The serial number is part of the label, so assets can be searched by it as well; an empty one
  // adds nothing.
  const list = options(
    assets,
    ({ tag, name, serial }) => `${tag} · ${name}${serial && ` · ${serial}`}`,
    search,
  );
  return form(
    "Serial number of an asset",
    "/dashboard/serials",
    html`
    <label>Asset <select name="asset">${list}</select></label>
    <label>Serial number <input name="serial" maxlength="200" autocomplete="off" /></label>`,
  );
}

/**
 * Up to two forms. The first needs an open deal and a company, the second a contact, so a new
 * workspace shows neither.
 */
function salesForms(db: Database, account: Account, search: string): Html {
  const companies = listCompanies(db, account);
  // Closed deals aren't offered for a change of company or contact.
  const deals = listDeals(db, account).filter(({ stage }) => isOpen(stage));
  const people = listAllContacts(db, account);
  // Built once, as both forms below show the same list.
  const contacts = options(
    people,
    ({ name, title, company }) => `${name}${title && `, ${title}`} (${company})`,
    search,
  );
  const dealList = options(
    deals,
    ({ title, account_name }) => (account_name ? `${title} (${account_name})` : title),
    search,
  );
  // Companies and contacts share the one select named “party”. It sends just an id, and the
  // handler for deals finds out which of the two it belongs to.
  return html`${
    deals.length > 0 && companies.length > 0
      ? form(
          "Company or contact of a deal",
          "/dashboard/deals",
          html`
          <label>Deal <select name="deal">${dealList}</select></label>
          <label>Is with <select name="party">
            <optgroup label="Companies">${options(companies, ({ name }) => name, search)}</optgroup>
            <optgroup label="Contacts">${contacts}</optgroup>
          </select></label>`,
        )
      : ""
  }
  ${
    people.length > 0
      ? form(
          "Job title of a contact",
          "/dashboard/contacts",
          html`
          <label>Contact <select name="contact">${contacts}</select></label>
          <label>Job title <input name="title" maxlength="200" autocomplete="off" /></label>`,
        )
      : ""
  }`;
}

/**
 * Uses RECORDS, which is declared further down. That works because the page is built on a request,
 * when the whole module has been evaluated.
 */
const recordsPage = (db: Database, account: Account, search: string): Html =>
  page(
    { title: "Assets, deals and contacts", width: "wide" },
    html`<h1>Assets, deals and contacts</h1>
    <form action="${RECORDS}">
      <label>Find <input type="search" name="q" value="${search}" maxlength="200" /></label>
      <p class="muted">What fits best stands first. A list holds ${MOST_LISTED} at most.</p>
      <button>Find</button>
    </form>
    ${serialForm(db, account, search)} ${salesForms(db, account, search)}`,
  );

const RECORDS = "/dashboard/records";

/**
 * Project rows are listed for managers, while the link to the details is there for whoever gets
 * this section. The button itself carries the wish: “yes” archives, an empty value restores.
 */
export function recordSections(db: Database, account: Account): Html {
  const projects = can(db, account, "manager") ? listProjects(db, account) : [];
  return html`<section class="card">
    <h2>Records</h2>
    <ul class="rows">
      ${projects.map(
        ({ id, key, name, archived }) =>
          html`<li><span>${key} <span class="muted">${name}</span></span>
            <form method="post" action="/dashboard/projects"><input type="hidden" name="project" value="${id}" /><button class="small" name="archived" value="${archived ? "" : "yes"}" aria-label="${archived ? "Restore" : "Archive"} ${key}">${archived ? "Restore" : "Archive"}</button></form></li>`,
      )}
    </ul>
    <p><a href="${RECORDS}">Details of assets, deals and contacts</a></p>
  </section>`;
}

export function mountRecords(app: App, { db }: Services): void {
  // Without a search in the address, the text is empty and the lists keep their own order.
  app.get(RECORDS, (c) => c.html(recordsPage(db, c.var.account, c.req.query("q") ?? "")));

  app.post("/dashboard/projects", async (c) => {
    const { project, archived } = await c.req.parseBody();
    // Checked before the project is looked up, so that members without the role get the same 403
    // whether it exists or not.
    requireRole(db, c.var.account, "manager");
    // The button sends text: “yes” becomes true, the empty string false.
    setArchived(db, requireProject(db, c.var.account, String(project)), Boolean(archived));
    return c.redirect("/dashboard");
  });

  app.post("/dashboard/serials", async (c) => {
    const { asset, serial } = await c.req.parseBody();
    requireRole(db, c.var.account, "manager");
    // Trimmed first, so that spaces in front don't use up the 200 characters. The limit is
    // repeated here because maxlength holds in the browser only.
    changeAsset(db, c.var.account, String(asset), { serial: String(serial).trim().slice(0, 200) });
    return c.redirect(RECORDS);
  });

  app.post("/dashboard/deals", async (c) => {
    const { account } = c.var;
    const { deal, party } = await c.req.parseBody();
    // The id is tried as a company first. If it is none, it has to be a contact, or requireContact
    // refuses it.
    const company = listCompanies(db, account).find(({ id }) => id === party);
    const contact = company ? null : requireContact(db, account, String(party));
    // Both fields are always written together. A contact sets its own company too; a company alone
    // clears the contact, so a deal doesn't keep a contact of the company it had before.
    changeDeal(db, account, String(deal), {
      account_id: company?.id ?? contact?.account_id ?? null,
      contact_id: contact?.id ?? null,
    });
    return c.redirect(RECORDS);
  });

  app.post("/dashboard/contacts", async (c) => {
    const { contact, title } = await c.req.parseBody();
    // Looks the contact up on behalf of the account before writing, since setJob gets an id and no
    // account to check it against.
    const { id } = requireContact(db, c.var.account, String(contact));
    setJob(db, id, String(title).trim().slice(0, 200));
    return c.redirect(RECORDS);
  });
}
