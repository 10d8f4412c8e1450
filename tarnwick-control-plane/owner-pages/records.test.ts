/*
 * Sends forms to the records pages as several signed-in people and checks the outcome through the
 * API and the page text. The tests share one workspace and must run in order: the last one uses
 * the company that the second one creates. Ids are mostly read from the options on the page, so
 * the lists are tested along the way.
 */
import { expect, test } from "vitest";
import type { SalesAccount } from "../../src/lib/manage/sales.ts";
import { listCompanies } from "../manage/sales/companies.ts";
import { startTeam } from "../testing/team.ts";

const { cloud, ada, bob } = await startTeam("Ada", "Bob");
/**
 * The order matters below: Bob belongs to Ada's workspace without the manager role, Eve has a
 * workspace of her own.
 */
const others = [bob, await cloud.signUp("Eve")];

/**
 * Finds the first option whose label starts with the given text and returns its value, or an empty
 * string if there is none. The label goes into a regular expression as it is.
 */
const idIn = async (page: string, label: string) =>
  new RegExp(`value="([\\w-]+)">${label}`).exec(await (await ada.page(page)).text())?.[1] ?? "";

test("managers archive projects and enter serial numbers, nobody else", async () => {
  const project = await ada.json<{ id: string }>("/v1/manage/it/projects", {
    key: "OPS",
    name: "Operations",
  });
  await ada.json("/v1/manage/it/assets", { tag: "LAPTOP-1", name: "Laptop" });
  const asset = await idIn("/dashboard/records", "LAPTOP-1");
  const forms = {
    "/dashboard/projects": { project: project.id, archived: "yes" },
    "/dashboard/serials": { asset, serial: " C02X " },
  };
  for (const [path, form] of Object.entries(forms)) {
    const refusals = await Promise.all(others.map((who) => who.page(path, form)));
    // Bob fails at the role check with 403. Eve passes it in her own workspace, but the record
    // isn't there, hence 404.
    expect(refusals.map(({ status }) => status)).toEqual([403, 404]);
    expect((await ada.page(path, form)).status).toBe(302);
  }
  expect(await ada.json("/v1/manage/it/projects")).toMatchObject({ projects: [{ archived: true }] });
  // Sent with a space on both sides, stored without them.
  expect(await ada.json("/v1/manage/it/assets")).toMatchObject({ assets: [{ serial: "C02X" }] });
});

test("a deal is put with a contact, which brings its company along", async () => {
  const deal = await ada.json<{ id: string }>("/v1/manage/sales/deals", { title: "Website" });
  await ada.json("/v1/manage/sales/accounts", { name: "Acme", domain: "https://www.acme.co.uk/shop" });
  const company = await idIn("/dashboard/records", "Acme");
  const contact = { name: "Ann", email: "ann@acme.co.uk", account_id: company };
  await ada.json("/v1/manage/sales/contacts", contact);
  const ann = await idIn("/dashboard/records", "Ann");
  await ada.page("/dashboard/contacts", { contact: ann, title: "Buyer" });
  // Only the contact is sent; the company name expected below has to come from Ann's own record.
  await ada.page("/dashboard/deals", { deal: deal.id, party: ann });
  expect(await ada.json(`/v1/manage/sales/deals/${deal.id}`)).toMatchObject({
    account_name: "Acme",
    contact: { name: "Ann", title: "Buyer" },
  });
  expect((await others[1]?.page("/dashboard/deals", { deal: deal.id, party: ann }))?.status).toBe(404);
});

test("thousands of companies and contacts make no page long, and each is found", async () => {
  // Takes the first company of the workspace, the one from the test before.
  const [{ id: company }] = listCompanies(cloud.services.db, ada.account) as [SalesAccount];
  cloud.services.db.transaction(() => {
    // Written straight into the table, as 3000 requests would be slow.
    for (let n = 0; n < 3000; n++)
      cloud.services.db.run(
        "INSERT INTO sales_contacts VALUES (?, ?, ?, ?, '', ?, '')",
        `contact-${n}`,
        ada.account.tenantId,
        company,
        `Person ${n}`,
        `person${n}@acme.co.uk`,
      );
  });
  const read = async (path: string) => (await ada.page(path)).text();
  expect((await read("/dashboard")).length).toBeLessThan(30_000);
  // An option for such a contact has about 56 characters, so 3000 of them would take some 168,000
  // in a single list. Cut to 200, a list needs about 11,200.
  expect((await read("/dashboard/records")).length).toBeLessThan(100_000);
  // The plus sign stands for a space, so two words are searched. All of these contacts hold “acme”
  // through their company, but only number 2999 holds both words and comes first.
  const found = await read("/dashboard/records?q=acme+2999");
  expect(found).toContain('<select name="contact"><option value="contact-2999">Person 2999 (Acme)</option>');
});
