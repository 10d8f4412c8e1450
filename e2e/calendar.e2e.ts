/** The calendar in the real application: a meeting is planned, moved and saved, and a visitor books free time. */
import { readFile } from "node:fs/promises";
import path from "node:path";
import puppeteer from "puppeteer-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { findBrowser } from "../system/findBrowser.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { answerPrompt, fillIn, pressElement, pressNamed, signIn } from "./userSteps.ts";

let app: Tarnwick;
beforeAll(async () => {
  app = await startTarnwick();
  await signIn(app);
  await pressElement(app.page, ".aw-nav ::-p-text(Spaces)");
  await pressElement(app.page, ".side-list ::-p-text(Calendar)");
  await app.page.waitForSelector(".calendar");
});
afterAll(() => app?.stop());

const press = (name: string) => pressNamed(app.page, name);

it("plans a meeting every week, moves one and saves it as a file", async () => {
  const { page, home } = app;
  await press("New meeting");
  await fillIn(page, 'aria/Meeting title[role="textbox"]', "Plan");
  // The keys fill the parts of the browser's time field one after the other: hour, minute, half of
  // the day.
  await page.type('[aria-label="Time"]', "0900AM");
  await press("Repeat: Doesn't repeat");
  await pressElement(page, ".popup ::-p-text(Every week)");
  await press("Create");
  await page.waitForSelector(".calendar-event time::-p-text(09:00–09:30)");
  // The Swedish format writes a date as year-month-day, which the prompt below is given. It is the
  // day in the browser's time zone; a UTC date could be a day off.
  const day = await page.$eval(".calendar-event time", (time) =>
    new Date(time.dateTime).toLocaleDateString("sv-SE"),
  );
  // Not awaited yet, as the press may not finish while the prompt is open, and the prompt is
  // answered only in the next line.
  const moving = press("Move");
  await answerPrompt(app, `${day} 14:00`);
  await moving;
  await page.waitForSelector(".calendar-event time::-p-text(14:00–14:30)");

  const session = await page.createCDPSession();
  await session.send("Browser.setDownloadBehavior", { behavior: "allow", downloadPath: home });
  await press(".ics");
  // Until the download is there, reading fails and counts as empty text, so the poll goes on.
  const file = () => readFile(path.join(home, "Plan.ics"), "utf8").catch(() => "");
  // iCalendar marks a changed occurrence of a series with this property. Its presence shows that
  // one meeting was moved and the weekly series kept.
  await expect.poll(file).toContain("RECURRENCE-ID");
});

it("offers free time under a link, in the visitor's time zone", async () => {
  const { page } = app;
  await press("Booking links");
  await press("New link");
  await press("Create link");
  const address = await page
    .waitForSelector(".booking-link code")
    .then((code) => code?.evaluate((text) => text.textContent));
  // The visitor gets a browser process of its own, which has nothing of the signed-in user's
  // session.
  const browser = await puppeteer.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  const visitor = await browser.newPage();
  try {
    // Set before the page is opened, so that it sees this time zone from its first load.
    await visitor.emulateTimezone("Asia/Tokyo");
    await visitor.goto(address ?? "");
    await visitor.waitForSelector("::-p-text(Times are in Asia/Tokyo.)");
    await visitor.locator(".slots a").click();
    await fillIn(visitor, "[name=name]", "Grace");
    await fillIn(visitor, "[name=email]", "grace@example.com");
    await visitor.locator("button").click();
    await visitor.waitForSelector("::-p-text(You're booked)");
  } finally {
    // Also runs when a step above fails, so that no browser process is left behind.
    await browser.close();
  }
  // Back in the owner's page, the visitor's booking has to be listed.
  await press("Bookings");
  await page.waitForSelector(".booking-list ::-p-text(grace@example.com)");
});
