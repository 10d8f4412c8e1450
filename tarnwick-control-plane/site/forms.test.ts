/*
 * Plays visitors in a real browser against a running control plane, to see that a repeated press
 * acts once while a deliberate repeat acts again. Each opened page has a browser context of its
 * own, so no sign-in carries over. The server, its database and the browser are shared, so rows
 * that one test writes are still there for the next.
 */
import { launch } from "puppeteer-core";
import { afterAll, expect, test } from "vitest";
import { findBrowser } from "../../system/findBrowser.ts";
import { createInvitation } from "../accounts/invitations.ts";
import { createPasswordLink } from "../accounts/passwords.ts";
import { startTeam } from "../testing/team.ts";

const { cloud } = await startTeam("Ada");
const { db } = cloud.services;
const browser = await launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
afterAll(() => browser.close());

async function openPage(path: string) {
  const context = await browser.createBrowserContext();
  const page = await context.newPage();
  page.setDefaultTimeout(10_000);
  await page.goto(cloud.url + path);
  const cookies = async () =>
    (await context.cookies()).map(({ name, value }) => `${name}=${value}`).join("; ");
  const press = () => page.$eval("button.primary", (button) => button.click());
  /** The first press arrives, and its answer never comes. */
  const pressTwice = async () => {
    await page.setRequestInterception(true);
    let first: Promise<unknown> | undefined;
    page.on("request", async (request) => {
      if (request.method() === "GET") return void request.continue();
      // The page's second POST is held until the first has its answer, so the server meets the
      // repeat only after the work is done.
      if (first) return void first.then(() => request.continue());
      // Node's fetch keeps no cookies, so those of the page's context go along by hand.
      const headers = { ...request.headers(), origin: cloud.url, cookie: await cookies() };
      // Sent from Node instead of the page: the server does the work, but the browser never learns
      // of it.
      first = fetch(request.url(), { method: "POST", headers, body: request.postData(), redirect: "manual" });
    });
    await page.$eval("button.primary", (button) => {
      button.click();
      // Clicks made by script don't count up `detail`, so the double-click guard lets both
      // through.
      setTimeout(() => button.click(), 500);
    });
  };
  return { page, press, pressTwice };
}

test("a form that is sent twice on a slow line counts once, and says that it worked", async () => {
  const workspace = db.get<{ id: string }>("SELECT id FROM tenants")?.id ?? "";
  const invitation = createInvitation(db, workspace, "cleo@example.org");
  const join = await openPage(`/auth/sign-up?invitation=${invitation}`);
  await join.page.type("[name=name]", "Cleo");
  await join.page.type("[name=password]", "correct horse");
  await join.pressTwice();
  // What shows here answers the second press, so the repeat too must end signed in.
  await join.page.waitForSelector("::-p-text(Sign out)");

  const cleo = db.get<{ id: string }>("SELECT id FROM accounts WHERE email = 'cleo@example.org'")?.id ?? "";
  const renew = await openPage(`/auth/new-password?link=${createPasswordLink(db, cleo)}`);
  await renew.page.type("[name=new_password]", "another horse");
  await renew.pressTwice();
  await renew.page.waitForSelector("::-p-text(Sign out)");
});

test("whoever comes back and sends the same once more means it", async () => {
  const { page, press, pressTwice } = await openPage("/auth/sign-in?next=/issues/new");
  await page.type("[name=email]", "ada@example.com");
  await page.type("[name=password]", "correct horse");
  await press();
  const messages = () => db.all("SELECT message FROM feedback").length;
  await page.waitForSelector("textarea");
  await page.type("textarea", "It rattles.");
  await pressTwice();
  await page.waitForSelector("::-p-text(Thank you)");
  expect(messages()).toBe(1);
  // A fresh load has forgotten the last `request_id`, so the same text goes out under a new one
  // and the count rises from 1 to 2.
  await page.goto(`${cloud.url}/issues/new?body=It+rattles.`);
  await press();
  await page.waitForSelector("::-p-text(Thank you)");
  expect(messages()).toBe(2);
});

test("a double click takes back one invitation, not the next one as well, which moves up", async () => {
  const workspace = db.get<{ id: string }>("SELECT id FROM tenants")?.id ?? "";
  for (const name of ["dan", "eve"]) createInvitation(db, workspace, `${name}@example.org`);
  const { page, press } = await openPage("/auth/sign-in?next=/dashboard");
  await page.type("[name=email]", "ada@example.com");
  await page.type("[name=password]", "correct horse");
  await press();
  await page.waitForSelector('[aria-label^="Take back"]');
  /** Whether it is sent. */
  const click = (detail: number) =>
    page.$eval(
      '[aria-label^="Take back"]',
      (button, detail) =>
        button.dispatchEvent(new MouseEvent("click", { detail, bubbles: true, cancelable: true })),
      detail,
    );
  // The wait begins together with the click, or a quick navigation could be missed.
  await Promise.all([page.waitForNavigation(), click(1)]);
  // `dispatchEvent` gives false once a listener has cancelled the event, as forms.js does for a
  // `detail` of 2.
  expect(await click(2)).toBe(false);
});
