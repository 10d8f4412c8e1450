/*
 * Drives the phone's page in a real browser while `exchange` stands in for the computer. It
 * follows what is typed from draft to arrival: through a change of agent, a reload, replies that
 * get lost, reported failures and a text that is too long. Commands are handed out once, so
 * whatever `exchange` returns after the pairing has to be collected.
 */
import { launch } from "puppeteer-core";
import { afterAll, expect, test, vi } from "vitest";
import { findBrowser } from "../../system/findBrowser.ts";
import { startTeam } from "../testing/team.ts";

const { cloud, ada } = await startTeam("Ada");
const browser = await launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
afterAll(() => browser.close());

const DEVICE = { device_key: "ab".repeat(24), name: "Ada's Mac", platform: "mac", app_version: "2.69.0" };
const AGENT = { title: "Fix", status: "completed", workspace: "app", updated_at: "", lines: [] };
interface Orders {
  pairings: { id: string }[];
  commands: { id: string; text: string }[];
}

test("what is written on a phone stays until it has arrived, and arrives once", async () => {
  const { id } = await ada.json<{ id: string }>("/v1/remote/devices", DEVICE);
  const agents = ["a1", "a2"].map((id) => ({ ...AGENT, id }));
  const exchange = () => ada.json<Orders>(`/v1/remote/devices/${id}/snapshot`, { agents }, "PUT");
  await exchange();

  const page = await browser.newPage();
  // Only the first two pieces are kept, so a value with "=" in it would be cut short.
  const [name = "", value = ""] = ada.cookie.split("=");
  await page.setCookie({ name, value, url: cloud.url });
  await page.goto(`${cloud.url}/phone`);
  await page.locator("::-p-text(Pair this phone)").click();
  // The click only starts the request, so this asks until the pairing shows up. Asking repeatedly
  // loses nothing, as a pending pairing is listed each time.
  const { pairings } = await vi.waitFor(async () => {
    const orders = await exchange();
    expect(orders.pairings).toHaveLength(1);
    return orders;
  });
  await ada.json(`/v1/remote/devices/${id}/pairings/${pairings[0]?.id}/decide`, { approve: true });

  // Once /phone is open, only the part after # changes and the document stays loaded. The page
  // redraws by itself, hence the polling after each change.
  const show = (agent: string) => page.goto(`${cloud.url}/phone#${id}/${agent}`);
  const box = () => page.waitForSelector("textarea");
  const text = async () =>
    (await box())?.evaluate((field) => (field as unknown as HTMLTextAreaElement).value);
  // In one step: the page draws itself anew now and then.
  const write = async (words: string) =>
    (await box())?.evaluate((field, words) => {
      (field as unknown as HTMLTextAreaElement).value += words;
      field.dispatchEvent(new Event("input"));
    }, words);
  const send = async () =>
    (await page.waitForSelector("button.primary"))?.evaluate((button) => button.click());
  await show("a1");
  await write("Half a sentence");
  await show("a2");
  await expect.poll(text).toBe("");
  await show("a1");
  await expect.poll(text).toBe("Half a sentence");
  // Unlike a change of agent, this throws the page's memory away, so the draft has to be kept
  // outside it.
  await page.reload();
  expect(await text()).toBe("Half a sentence");

  // The answers get lost, and then the whole line.
  await page.setRequestInterception(true);
  let isOnline = false;
  // While offline, a POST still reaches the server but the page sees it fail. The page can't know
  // that its text arrived, and a second try is where a duplicate could come from. Node's fetch has
  // no browser cookies, so the session's is added by hand.
  page.on("request", async (request) => {
    if (isOnline || request.method() === "GET") return void request.continue();
    const { cookie } = ada;
    const headers = { ...request.headers(), cookie, origin: cloud.url };
    await fetch(request.url(), { method: "POST", headers, body: request.postData() ?? null });
    await request.abort();
  });
  await send();
  await page.waitForSelector("::-p-text(Sending: Half a sentence)");
  await send();
  await write("And more");
  await send();
  await page.waitForSelector('[role="alert"]');
  await page.reload();
  isOnline = true;
  // Gathered across polls, because a command taken by one `exchange` is missing from the next. A
  // duplicate among them would stay in the list and keep it from ever matching.
  const arrived: Orders["commands"] = [];
  await expect
    .poll(async () => {
      arrived.push(...(await exchange()).commands);
      return arrived.map((command) => command.text);
    })
    .toEqual(["Half a sentence", "And more"]);
  await expect.poll(text).toBe("");

  // The number follows the order of arrival, so the check below also covers the order of the
  // notes.
  for (const [index, { id: command }] of arrived.entries()) {
    const result = { ok: false, error: `Failure ${index + 1}` };
    await ada.json(`/v1/remote/devices/${id}/commands/${command}/result`, result);
  }
  const failures = () => page.$$eval(".note.fail", (notes) => notes.map((note) => note.textContent));
  await expect.poll(failures).toEqual(["Failure 1", "Failure 2"]);
  // The server keeps failed commands for a day and goes on listing them, yet sending anew has to
  // clear their notes.
  await write("Once more");
  await send();
  await expect.poll(failures).toEqual([]);

  // Five characters 5000 times make 25,000, which is over the 20,000 allowed.
  const tooLong = "word ".repeat(5000);
  await write(tooLong);
  await send();
  await page.waitForSelector("::-p-text(too long: there is room for 20,000 characters)");
  // The refused text must still be in the box, or its writer would have to type it again.
  expect(await text()).toBe(tooLong);
});
