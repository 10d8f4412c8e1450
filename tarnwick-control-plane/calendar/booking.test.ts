/*
 * Tests booking links from the offered times to the mail that follows, along with calendar mail in
 * general. The first test calls freeSlots directly; the others talk over HTTP to a control plane
 * that sends its mail to a local SMTP server. Server, mailbox and the account Ada are set up once
 * and shared, so tests create their own links and pick out letters by recipient. A code pushed to
 * smtp.refusals is used up by a delivery attempt, which lets a test delay or fail a letter. Mail
 * is sent by jobs after the reply, hence the polling.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { simpleParser } from "mailparser";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { createCertificate, PASSWORD, startSmtpServer } from "../../system/testing/mailServers.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../testing/testControlPlane.ts";
import { submit } from "../testing/visitor.ts";
import { freeSlots, type Offer } from "./slots.ts";

let folder: string;
let smtp: Awaited<ReturnType<typeof startSmtpServer>>;
let cloud: TestControlPlane;
let ada: TestAccount;
// The order matters: the certificate is written to the folder, the SMTP server needs the
// certificate, and the control plane needs the port of that server.
beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), "booking-"));
  smtp = await startSmtpServer(createCertificate(folder));
  const server = { host: "localhost", port: smtp.port };
  const mail = {
    address: "desk@example.com",
    user: "tester",
    password: PASSWORD,
    smtp: server,
    imap: server,
  };
  cloud = await startTestControlPlane({ mail });
  ada = await cloud.signUp("Ada");
});
afterAll(async () => {
  // The optional calls let the cleanup run even if the setup failed halfway and left one of these
  // unset.
  await cloud?.close();
  await smtp?.stop();
  rmSync(folder, { recursive: true, force: true });
});

const at = (text: string) => Date.parse(text);
/**
 * Runs freeSlots for a Berlin offer of 60 minutes and gives the starts in UTC, cut to the minute.
 * Unless told otherwise, "now" is the start of the range, so the notice counts from there.
 */
const starts = (offer: Partial<Offer>, busy: [string, string][], from: string, to: string, now = from) =>
  freeSlots(
    { timeZone: "Europe/Berlin", durationMin: 60, minNoticeMin: 0, hours: {}, ...offer },
    busy.map(([startsAt, endsAt]) => ({ startsAt: at(startsAt), endsAt: at(endsAt) })),
    { startsAt: at(from), endsAt: at(to) },
    at(now),
  ).map(({ startsAt }) => new Date(startsAt).toISOString().slice(0, 16));

test("free time keeps to the hours of its zone, to the notice and to what is on the calendar", () => {
  const hours: Offer["hours"] = { sat: [["09:00", "11:30"]], mon: [["09:00", "11:30"]] };
  // The clocks change on the Sunday between.
  const weekend = ["2025-03-28T00:00Z", "2025-04-01T00:00Z"] as const;
  // 09:00 in Berlin is 08:00 UTC on Saturday but 07:00 UTC on Monday, after the change to summer
  // time. The window of two and a half hours holds two meetings of an hour; a third would end at
  // 12:00, after 11:30.
  expect(starts({ hours }, [], ...weekend)).toEqual([
    "2025-03-29T08:00",
    "2025-03-29T09:00",
    "2025-03-31T07:00",
    "2025-03-31T08:00",
  ]);
  // The first period ends just when the slot at 08:00 starts, which is no clash. The second
  // overlaps the slot from 09:00 to 10:00 by a single minute, which is enough to take it.
  const busy: [string, string][] = [
    ["2025-03-29T07:00Z", "2025-03-29T08:00Z"],
    ["2025-03-29T09:59Z", "2025-03-29T10:30Z"],
  ];
  // Now is Sunday 07:30 UTC, and with a day of notice the first possible start is Monday 07:30.
  // That rules out 07:00 and leaves 08:00.
  expect(starts({ hours, minNoticeMin: 24 * 60 }, busy, ...weekend, "2025-03-30T07:30Z")).toEqual([
    "2025-03-31T08:00",
  ]);
  // Without the notice Saturday counts again, and its first slot is open although a meeting ends
  // at that minute.
  expect(starts({ hours }, busy, ...weekend)[0]).toBe("2025-03-29T08:00");
});

/**
 * Open on all days, so the tests find slots whatever the day they run on. The title has angle
 * brackets to show whether pages escape it.
 */
async function createLink(who = ada) {
  const day: [string, string][] = [["00:00", "23:59"]];
  const hours = { mon: day, tue: day, wed: day, thu: day, fri: day, sat: day, sun: day };
  const fields = { title: "Intro <call>", duration_min: 60, hours, min_notice_min: 60, tz: "UTC" };
  return who.json<{ id: string; url: string }>("/v1/calendar/booking-pages", fields);
}
/**
 * Reads the offered times out of the links on the page, as a visitor would find them. The values
 * are URL-encoded there and have to be decoded before they are compared or sent.
 */
const openSlots = async (url: string, zone = "UTC") => {
  const page = await (await fetch(`${url}${url.includes("?") ? "&" : "?"}tz=${zone}`)).text();
  return [...page.matchAll(/at=([^"&]+)/g)].map(([, time]) => decodeURIComponent(time ?? ""));
};
/**
 * The address follows from the name, so a test can find a visitor's letters by it. The note
 * carries markup, again to check the escaping.
 */
const book = (id: string, time: string | undefined, name: string) => {
  const visitor = { at: time ?? "", name, email: `${name.toLowerCase()}@visitor.example`, note: "<b>Hi</b>" };
  return submit(cloud.url, `/book/${id}`, { ...visitor, tz: "America/New_York" });
};

test("of two visitors who book the same time at once one gets it, and both know", async () => {
  const { id, url } = await createLink();
  const slots = await openSlots(url);
  expect(slots.length).toBeGreaterThan(300);
  const replies = await Promise.all([book(id, slots[3], "Eve"), book(id, slots[3], "Mallory")]);
  // Either request may win, so the statuses are sorted before they are compared.
  expect(replies.map(({ status }) => status).sort()).toEqual([303, 409]);
  // Sorted by status, the redirect (303) comes before the refusal (409), whoever sent it.
  const [won, lost] = replies.sort((one, other) => one.status - other.status);
  const refusal = (await lost?.text()) ?? "";
  expect(refusal).toContain("free any more");
  // The refusal already offers the next time and leaves out the one just lost.
  expect(refusal).toContain(`value="${slots[4]}"`);
  expect(refusal).not.toContain(slots[3]);
  // What the other one has written goes along to another time.
  const written = [...refusal.matchAll(/type="hidden" name="(\w+)" value="([^"]*)"/g)];
  const fields = Object.fromEntries(written.map(([, field = "", text = ""]) => [field, text]));
  // The field is cut out of the HTML by a pattern and not decoded, so the note is still in its
  // escaped form.
  expect(fields.note).toBe("&lt;b&gt;Hi&lt;/b&gt;");
  // Choosing another time leads back to the form, filled in with what was written. It books
  // nothing yet, as the single booking at the end of the test shows.
  const again = await submit(cloud.url, `/book/${id}`, { ...fields, instead: slots[4] ?? "" });
  expect(await again.text()).toMatch(
    new RegExp(`name="at" value="${slots[4]}"[^]*name="name" [^>]*value="(Eve|Mallory)"`),
  );

  const booked = new URL(won?.headers.get("location") ?? "", cloud.url);
  expect(await (await fetch(booked)).text()).toMatch(/Intro &lt;call&gt;.*(Eve|Mallory) and Ada/);
  const file = await fetch(`${booked.origin}${booked.pathname}/meeting.ics`);
  expect(await file.text()).toContain("BEGIN:VEVENT");
  const { bookings } = await ada.json<{ bookings: object[] }>(`/v1/calendar/booking-pages/${id}/bookings`);
  // The array has to match in length too, so there is exactly one booking. In JSON the note is as
  // the visitor wrote it, without escaping.
  expect(bookings).toMatchObject([{ starts_at: slots[3], note: "<b>Hi</b>", cancelled: false }]);
});

test("only times that the page offers can be booked", async () => {
  const { id, url } = await createLink();
  // A step far past the end still has to list times; the last of them is the latest that can be
  // booked.
  const last = (await openSlots(`${url}?step=99`)).at(-1) ?? "";
  const later = (days: number) => new Date(at(last) + days * 24 * 3600_000).toISOString();
  // A week past the end, some 55 years ahead, and close to the last year with four digits: far-off
  // dates have to be refused like any taken time, not fail in another way.
  for (const time of [later(7), later(20_000), "9999-12-30T10:00:00Z"])
    expect((await book(id, time, "Eve")).status, time).toBe(409);
  // The last offered time itself works, so the refusals above are due to the times and not to the
  // form.
  expect((await book(id, last, "Eve")).status).toBe(303);
});

test("one visitor with many names leaves the page to others", async () => {
  // A server of its own starts without bookings, so those of other tests don't count towards the
  // limits here.
  const server = await startTestControlPlane({}, { publicUrl: "https://tarnwick.example.com" });
  onTestFinished(() => server.close());
  const host = await server.signUp("Grace");
  const { id } = await createLink(host);
  const slots = await openSlots(`${server.url}/book/${id}`);
  const bookFrom = async (visitor: string, slot: number) => {
    // Each slot gets another email address. That keeps the limit per email out of play, and six
    // bookings stay far below the one per page.
    const form = { at: slots[slot] ?? "", name: "Eve", email: `eve${slot}@visitor.example` };
    const headers = { origin: server.url, "x-forwarded-for": visitor };
    // Without "manual", fetch would follow the redirect and report the status of the page behind
    // it instead of 303.
    const request = { method: "POST", headers, body: new URLSearchParams(form), redirect: "manual" } as const;
    return (await fetch(`${server.url}/book/${id}`, request)).status;
  };
  // Five bookings within an hour are allowed per visitor address. The sixth gets 429, while
  // another address can take that very slot.
  for (let slot = 0; slot < 5; slot++) expect(await bookFrom("1.1.1.1", slot)).toBe(303);
  expect(await bookFrom("1.1.1.1", 5)).toBe(429);
  expect(await bookFrom("2.2.2.2", 5)).toBe(303);
});

test("who booked gets the invitation and the cancellation as calendar files", async () => {
  const { id, url } = await createLink();
  const [slot = ""] = await openSlots(url);
  // Many servers let an unknown sender come back.
  smtp.refusals.push(451);
  // Two quick presses are one booking.
  const replies = await Promise.all([book(id, slot, "Grace"), book(id, slot, "Grace")]);
  expect(replies.map(({ status }) => status)).toEqual([303, 303]);
  // Both answers lead to the same booking, so the second press is neither a conflict nor a second
  // meeting.
  expect(replies[0]?.headers.get("location")).toBe(replies[1]?.headers.get("location"));
  const letters = async () => {
    // Other tests fill the same mailbox, so only letters to this visitor count.
    const mine = smtp.received.filter(({ to }) => to.includes("grace@visitor.example"));
    return Promise.all(mine.map(({ raw }) => simpleParser(raw)));
  };
  // One letter, although the form came twice and the first delivery was put off.
  await vi.waitFor(async () => expect(await letters()).toHaveLength(1));
  const { events } = await ada.json<{ events: { id: string; title: string }[] }>(
    `/v1/calendar/events?start=${slot}&end=${new Date(at(slot) + 1000).toISOString()}`,
  );
  expect(events).toMatchObject([{ title: "Intro <call>: Grace and Ada" }]);
  // The host deletes the meeting from the calendar, not the booking; the visitor has to hear of it
  // all the same.
  await ada.json(`/v1/calendar/events/${events[0]?.id}`, undefined, "DELETE");
  await vi.waitFor(async () => expect(await letters()).toHaveLength(2));
  const sent = (await letters()).map(({ replyTo, attachments }) => [
    replyTo?.text,
    /METHOD:\w+/.exec(attachments[0]?.content.toString() ?? "")?.[0],
  ]);
  // Replies go to the host, and the method in the attached file tells calendar programs whether to
  // add or remove the meeting.
  expect(sent).toEqual([
    ["ada@example.com", "METHOD:REQUEST"],
    ["ada@example.com", "METHOD:CANCEL"],
  ]);
  const { bookings } = await ada.json<{ bookings: object[] }>(`/v1/calendar/booking-pages/${id}/bookings`);
  expect(bookings).toMatchObject([{ name: "Grace", cancelled: true }]);
  // Once the meeting is gone, its time is offered again.
  expect((await openSlots(url))[0]).toBe(slot);
});

test("an invitation that was late doesn't follow the cancellation", async () => {
  const { id, url } = await createLink();
  const [slot = ""] = await openSlots(url);
  smtp.refusals.push(451);
  expect((await book(id, slot, "Lena")).status).toBe(303);
  // An empty list means that the first attempt has been refused. The meeting is deleted only then,
  // while the invitation still waits for its next attempt.
  await vi.waitFor(() => expect(smtp.refusals).toEqual([]));
  const { events } = await ada.json<{ events: { id: string; title: string }[] }>(
    `/v1/calendar/events?start=${slot}&end=${new Date(at(slot) + 1000).toISOString()}`,
  );
  const meeting = events.find(({ title }) => title.includes("Lena"));
  await ada.json(`/v1/calendar/events/${meeting?.id}`, undefined, "DELETE");
  // Waits until no job is queued or running; counting earlier could miss an invitation that is
  // still on its way.
  const open = () => cloud.services.db.all("SELECT 1 FROM jobs WHERE status IN ('queued', 'running')");
  await vi.waitFor(() => expect(open()).toEqual([]));
  const letters = smtp.received.filter(({ to }) => to.includes("lena@visitor.example"));
  expect(letters.map(({ raw }) => /METHOD:\w+/i.exec(raw.toString())?.[0].toUpperCase())).toEqual([
    "METHOD:CANCEL",
  ]);
});

test("an invitation that may have arrived is sent again as the same letter", async () => {
  // Here the letter arrives although the server answers with an error, so the sender has to try
  // again and two copies are received.
  smtp.lateRefusals.push(451);
  const times = { starts_at: "2030-05-06T09:00:00Z", ends_at: "2030-05-06T10:00:00Z", tz: "UTC" };
  await ada.json("/v1/calendar/events", { ...times, title: "Plan", attendees: ["mona@visitor.example"] });
  const letters = () => smtp.received.filter(({ to }) => to.includes("mona@visitor.example"));
  await vi.waitFor(() => expect(letters()).toHaveLength(2));
  const [first, second] = await Promise.all(letters().map(({ raw }) => simpleParser(raw)));
  // With the same Message-ID, mail programs can recognise the second copy as the same letter.
  expect(first?.messageId).toBe(second?.messageId);
});

test("an invitation that is refused for good is told to the host", async () => {
  const { id, url } = await createLink();
  // In SMTP a code starting with 5 is final, unlike the 451 used above, which invites another
  // attempt. The booking itself still succeeds.
  smtp.refusals.push(550);
  expect((await book(id, (await openSlots(url))[0], "Nobody")).status).toBe(303);
  await vi.waitFor(async () => {
    const { items } = await ada.json<{ items: { title: string; body: string }[] }>("/v1/notifications");
    expect(items[0]?.title).toMatch(/^nobody@visitor.example got no mail/);
    expect(items[0]?.body).toContain("550");
  });
});

test("a link that is paused or deleted says so and takes nothing", async () => {
  const { id, url } = await createLink();
  const [slot] = await openSlots(url);
  await ada.json(`/v1/calendar/booking-pages/${id}`, { active: false }, "PATCH");
  expect(await (await fetch(url)).text()).toContain("paused or deleted");
  // The slot was read while the link was active, so the 404 comes from the pause and not from the
  // time.
  expect((await book(id, slot, "Eve")).status).toBe(404);
  await ada.json(`/v1/calendar/booking-pages/${id}`, { active: true }, "PATCH");
  expect(await openSlots(url)).toContain(slot);
  await ada.json(`/v1/calendar/booking-pages/${id}`, undefined, "DELETE");
  expect((await fetch(url)).status).toBe(404);
});

test("whoever comes back is booked by strangers only once they want it", async () => {
  const kay = await cloud.signUp("Kay", ada);
  const { url } = await createLink(kay);
  const look = async () => (await fetch(url)).status;
  const person = { person: kay.account.id };
  expect(await look()).toBe(200);
  await ada.page("/dashboard/end-access", person);
  await ada.page("/dashboard/restore-access", person);
  // Getting access back doesn't reactivate the link; that is left to Kay.
  expect(await look()).toBe(404);
});

test("whoever has left gets no more mail about meetings, until they are let back in", async () => {
  const leo = await cloud.signUp("Leo", ada);
  // Tomorrow in UTC, so the occurrence that is changed lies ahead.
  const day = new Date(Date.now() + 24 * 3600_000).toISOString().slice(0, 10);
  const times = { starts_at: `${day}T09:00:00Z`, ends_at: `${day}T10:00:00Z`, tz: "UTC" };
  const attendees = ["leo@example.com", "client@outside.example"];
  const meeting = { ...times, title: "Budget", recurrence: { freq: "weekly", interval: 1 }, attendees };
  const { id } = await ada.json<{ id: string }>("/v1/calendar/events", meeting);
  const allSent = () =>
    expect
      .poll(() =>
        cloud.services.db.get("SELECT 1 FROM jobs WHERE kind = 'calendar-mail' AND ended_at IS NULL"),
      )
      .toBeUndefined();
  // Gives the recipients of just the letters that one change causes. Mail from before has to be
  // out before the list is emptied, or it would be counted with them.
  const told = async (change: object) => {
    await allSent();
    // Empties the list in place, so whoever holds the same array goes on using it.
    smtp.received.length = 0;
    await ada.json(`/v1/calendar/events/${id}/occurrence`, { occurrence: day, ...change });
    await allSent();
    return smtp.received.flatMap(({ to }) => to).sort();
  };
  await ada.page("/dashboard/end-access", { person: leo.account.id });
  expect(await told({ cancel: true })).toEqual(["client@outside.example"]);
  await ada.page("/dashboard/restore-access", { person: leo.account.id });
  // Undoing the cancellation of the same date reaches Leo again, now that he has access.
  expect(await told({ reset: true })).toEqual(["client@outside.example", "leo@example.com"]);
});
