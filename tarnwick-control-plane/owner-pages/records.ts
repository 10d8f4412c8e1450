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
import type { Html } from "../shared/page.ts";

/** A form that is needed now and then only. */
const rareForm = (title: string, action: string, fields: Html) => html`<details class="below">
  <summary>${title}</summary>
  <form method="post" action="${action}">${fields}<button>Save</button></form>
</details>`;

const option = (id: string, label: string) => html`<option value="${id}">${label}</option>`;

function projectsSection(db: Database, account: Account): Html | "" {
  const projects = listProjects(db, account);
  const assets = listAssets(db, account);
  if (!can(db, account, "manager") || projects.length + assets.length === 0) return "";
  return html`<section class="card">
    <h2>IT</h2>
    <ul class="rows">
      ${projects.map(
        ({ id, key, name, archived }) =>
          html`<li><span>${key} <span class="muted">${name}</span></span>
            <form method="post" action="/dashboard/projects"><input type="hidden" name="project" value="${id}" /><button class="small" name="archived" value="${archived ? "" : "yes"}" aria-label="${archived ? "Restore" : "Archive"} ${key}">${archived ? "Restore" : "Archive"}</button></form></li>`,
      )}
    </ul>
    ${
      assets.length > 0
        ? rareForm(
            "Serial number of an asset",
            "/dashboard/serials",
            html`
            <label>Asset <select name="asset">${assets.map(({ id, tag, name, serial }) => option(id, `${tag} · ${name}${serial && ` · ${serial}`}`))}</select></label>
            <label>Serial number <input name="serial" maxlength="200" autocomplete="off" /></label>`,
          )
        : ""
    }
  </section>`;
}

function dealsSection(db: Database, account: Account): Html | "" {
  const companies = listCompanies(db, account);
  const deals = listDeals(db, account).filter(({ stage }) => isOpen(stage));
  const contacts = listAllContacts(db, account).map(({ id, name, title, company }) =>
    option(id, `${name}${title && `, ${title}`} (${company})`),
  );
  const hasParties = deals.length > 0 && companies.length > 0;
  if (!hasParties && contacts.length === 0) return "";
  return html`<section class="card">
    <h2>Sales</h2>
    ${
      hasParties
        ? rareForm(
            "Company or contact of a deal",
            "/dashboard/deals",
            html`
            <label>Deal <select name="deal">${deals.map(({ id, title, account_name }) => option(id, account_name ? `${title} (${account_name})` : title))}</select></label>
            <label>Is with <select name="party">
              <optgroup label="Companies">${companies.map(({ id, name }) => option(id, name))}</optgroup>
              <optgroup label="Contacts">${contacts}</optgroup>
            </select></label>`,
          )
        : ""
    }
    ${
      contacts.length > 0
        ? rareForm(
            "Job title of a contact",
            "/dashboard/contacts",
            html`
            <label>Contact <select name="contact">${contacts}</select></label>
            <label>Job title <input name="title" maxlength="200" autocomplete="off" /></label>`,
          )
        : ""
    }
  </section>`;
}

export const recordSections = (db: Database, account: Account): Html =>
  html`${projectsSection(db, account)} ${dealsSection(db, account)}`;

export function mountRecords(app: App, { db }: Services): void {
  app.post("/dashboard/projects", async (c) => {
    const { project, archived } = await c.req.parseBody();
    requireRole(db, c.var.account, "manager");
    setArchived(db, requireProject(db, c.var.account, String(project)), Boolean(archived));
    return c.redirect("/dashboard");
  });

  app.post("/dashboard/serials", async (c) => {
    const { asset, serial } = await c.req.parseBody();
    requireRole(db, c.var.account, "manager");
    changeAsset(db, c.var.account, String(asset), { serial: String(serial).trim().slice(0, 200) });
    return c.redirect("/dashboard");
  });

  app.post("/dashboard/deals", async (c) => {
    const { account } = c.var;
    const { deal, party } = await c.req.parseBody();
    const company = listCompanies(db, account).find(({ id }) => id === party);
    const contact = company ? null : requireContact(db, account, String(party));
    changeDeal(db, account, String(deal), {
      account_id: company?.id ?? contact?.account_id ?? null,
      contact_id: contact?.id ?? null,
    });
    return c.redirect("/dashboard");
  });

  app.post("/dashboard/contacts", async (c) => {
    const { contact, title } = await c.req.parseBody();
    const { id } = requireContact(db, c.var.account, String(contact));
    setJob(db, id, String(title).trim().slice(0, 200));
    return c.redirect("/dashboard");
  });
}
