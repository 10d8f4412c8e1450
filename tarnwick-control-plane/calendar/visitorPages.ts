/** What somebody sees who was given a booking link. No account is needed, and none is looked at. */
import type { Context } from "hono";
import { html } from "hono/html";
import { HTTPException } from "hono/http-exception";
import { z } from "zod";
import type { App, Services } from "../group.ts";
import { notify } from "../notifications/notifications.ts";
import { failure } from "../shared/errors.ts";
import { errorNote, type Html, page } from "../shared/page.ts";
import { formatPeriod, timeZone } from "../shared/timeZones.ts";
import { visitorAddress } from "../shared/visitorAddress.ts";
import {
  BOOKABLE_DAYS,
  book,
  findBooking,
  findSentBooking,
  type OpenPage,
  openBookingPage,
  slotsOf,
  type Visitor,
} from "./bookingPages.ts";
import { CALENDAR_FILE, calendarFile } from "./calendarFile.ts";
import { eventTarget, type TellGuests } from "./invitations.ts";
import { getMeeting, type Meeting } from "./meetings.ts";
import type { Period } from "./occurrences.ts";

const DAY_MS = 24 * 3600_000;
const SHOWN_DAYS = 14;
/**
 * Has to be a whole number: the last step is this minus one, and a fraction there would survive
 * the clamp in show.
 */
const MOST_PAGES = BOOKABLE_DAYS / SHOWN_DAYS;

/**
 * Trimming comes before the length checks, so a name of only spaces is refused. The time must
 * carry an offset or Z and comes out in milliseconds.
 */
const visitor = z.object({
  at: z.iso.datetime({ offset: true }).transform((text) => Date.parse(text)),
  name: z.string().trim().min(1, "Enter your name.").max(80),
  email: z.string().trim().max(200).pipe(z.email("Enter your email address.")),
  note: z.string().trim().max(2000, "Say what it is about in fewer words.").default(""),
});

export function mountVisitorPages(app: App, { db, mail, settings }: Services, tellGuests: TellGuests): void {
  // An unknown page and one that isn't active both give undefined, so visitors get the same 404
  // for either.
  const open = (c: Context) => {
    const found = openBookingPage(db, c.req.param("id") ?? "");
    if (!found?.page.active) return undefined;
    return found;
  };

  /** Without a time to book: all that are free. */
  const show = (c: Context, found: OpenPage, form: Record<string, string>, error?: HTTPException) => {
    const zone = zoneOf(form.tz, found);
    // A missing or malformed time gives undefined here instead of an error, which leads to the
    // list of free times.
    const startsAt = visitor.shape.at.safeParse(form.at).data;
    // A 409 means the chosen time is gone, so the list comes back with the message. Any other
    // error stays on the details form, as long as the time itself can be read.
    const isTaken = error?.status === 409;
    if (startsAt && !isTaken) {
      const slot = { startsAt, endsAt: startsAt + found.page.durationMin * 60_000 };
      return c.html(detailsPage(found, slot, zone, form, error?.message), error?.status ?? 200);
    }
    // Missing or unreadable text becomes 0, "2.7" becomes 2, "-3" becomes 0, and a step that is
    // too large shows the last page.
    const step = Math.min(Math.max(Math.trunc(Number(form.step)) || 0, 0), MOST_PAGES - 1);
    // Pages count from the present moment, not from midnight: step 1 covers days 14 to 28 from
    // now.
    const from = Date.now() + step * SHOWN_DAYS * DAY_MS;
    const slots = slotsOf(db, found, { startsAt: from, endsAt: from + SHOWN_DAYS * DAY_MS });
    return c.html(slotsPage(found, slots, zone, step, form, error?.message), error?.status ?? 200);
  };

  app.get("/book/:id", (c) => {
    const found = open(c);
    return found ? show(c, found, c.req.query()) : c.html(closedPage(), 404);
  });

  app.post("/book/:id", async (c) => {
    const found = open(c);
    if (!found) return c.html(closedPage(), 404);
    const form = (await c.req.parseBody()) as Record<string, string>;
    // Sent by the time buttons of slotsPage. It only swaps the chosen time and shows the details
    // form with what was written; nothing is booked yet.
    if (form.instead) return show(c, found, { ...form, at: form.instead });
    try {
      const given = visitor.safeParse(form);
      // Thrown inside the try, so that a bad entry takes the same way back to the page as a
      // refusal from book.
      if (!given.success) throw failure(422, given.error.issues[0]?.message ?? "Check the form.");
      const { at, ...fields } = given.data;
      const person = { ...fields, address: visitorAddress(c, settings) };
      // Looking for a booking already sent comes before book: when one is found, the visitor is
      // led to it, and nothing is booked or announced again. Both steps share one transaction, so
      // the look and the booking go together.
      const booking = db.transaction(() => {
        const sent = findSentBooking(db, found.page, at, person);
        if (sent) return sent;
        const booked = book(db, found, at, person);
        announce(found, booked.meeting, person);
        return booked.booking;
      });
      const zone = encodeURIComponent(zoneOf(form.tz, found));
      // 303 makes the browser fetch the booking's page with GET, so reloading it doesn't send the
      // form again.
      return c.redirect(`/book/${found.page.id}/${booking.id}?tz=${zone}`, 303);
    } catch (error) {
      if (!(error instanceof HTTPException)) throw error;
      return show(c, found, form, error);
    }
  });

  // The host reads the time in the page's zone, whichever zone the visitor chose. Called only for
  // a new booking, within its transaction.
  const announce = ({ page, host }: OpenPage, meeting: Meeting, { name }: Pick<Visitor, "name">) => {
    const body = formatPeriod(meeting.startsAt, meeting.endsAt, page.timeZone);
    notify(db, host.id, { title: `${name} booked “${page.title}”`, body, target: eventTarget(meeting.id) });
    tellGuests(meeting, { title: meeting.title, method: "request" });
  };

  /** The address is known only to who booked. */
  const bookedMeeting = (c: Context) => {
    // A booking without a meeting ends as undefined, just like an unknown one, and both routes
    // below then answer 404.
    const booking = findBooking(db, c.req.param("id") ?? "", c.req.param("booking") ?? "");
    return booking?.meetingId ? getMeeting(db, booking.meetingId) : undefined;
  };

  app.get("/book/:id/:booking", (c) => {
    const meeting = bookedMeeting(c);
    if (!meeting) return c.html(cancelledPage(), 404);
    // The visitor's zone comes along in the redirect; an address without it, or with an invalid
    // one, falls back to the meeting's.
    const zone = timeZone.safeParse(c.req.query("tz")).data ?? meeting.timeZone;
    return c.html(bookedPage(meeting, zone, c.req.path, mail.ready));
  });

  app.get("/book/:id/:booking/meeting.ics", (c) => {
    const meeting = bookedMeeting(c);
    if (!meeting) return c.html(cancelledPage(), 404);
    return c.body(calendarFile(meeting), 200, CALENDAR_FILE);
  });
}

const zoneOf = (given: string | undefined, { page }: OpenPage): string =>
  timeZone.safeParse(given).data ?? page.timeZone;

const visitorPage = (title: string, content: Html, script?: string): Html =>
  page({ title, script, forVisitors: true }, content);

const closedPage = () =>
  visitorPage(
    "Nothing to book",
    html`<h1>Nothing to book here</h1>
      <p class="muted">This link was paused or deleted. Ask the person who gave it to you for another one.</p>`,
  );

const cancelledPage = () =>
  visitorPage(
    "No such meeting",
    html`<h1>This meeting doesn't take place</h1>
      <p class="muted">It was cancelled, or the address isn't complete.</p>`,
  );

const head = ({ page, host }: OpenPage): Html => html`
  <p class="muted">${host.name}</p>
  <h1>${page.title}</h1>
  <p class="muted">${page.durationMin} min${page.location && ` · ${page.location}`}</p>`;

/** Whoever has written already, for a time that somebody else got, goes on with that. */
function slotsPage(
  found: OpenPage,
  slots: Period[],
  zone: string,
  step: number,
  { name = "", email = "", note = "" }: Record<string, string>,
  error?: string,
): Html {
  const format = (options: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat("en-US", { ...options, timeZone: zone });
  const dayText = format({ weekday: "long", month: "long", day: "numeric" });
  const timeText = format({ hour: "numeric", minute: "2-digit" });
  // Starts with a question mark, so the link stays on the current path and replaces the whole
  // query: the step is dropped once a time is chosen.
  const address = (more: object) => `?${new URLSearchParams({ tz: zone, ...more })}`;
  const hasWritten = Boolean(name || email || note);
  // A button posts the hidden fields with the new time, which keeps what was written; a plain link
  // is enough when there is nothing to carry over.
  const slot = ({ startsAt }: Period) => {
    const [at, time] = [new Date(startsAt).toISOString(), timeText.format(startsAt)];
    return hasWritten
      ? html`<button name="instead" value="${at}">${time}</button>`
      : html`<a class="button" href="${address({ at })}">${time}</a>`;
  };
  // Days follow the visitor's zone, so 23:00 UTC on Monday stands under Tuesday in Berlin. Groups
  // keep the order of the slots, which therefore have to come sorted.
  const days = Map.groupBy(slots, ({ startsAt }) => dayText.format(startsAt));
  return visitorPage(
    found.page.title,
    html`${head(found)} ${errorNote(error)}
      <p class="muted small">Times are in ${zone.replaceAll("_", " ")}.</p>
      ${days.size === 0 ? html`<p class="note">No free time in these two weeks.</p>` : ""}
      <form method="post" action="${bookingAddress(found, zone)}">
        ${Object.entries({ tz: zone, name, email, note }).map(
          ([field, text]) => html`<input type="hidden" name="${field}" value="${text}" />`,
        )}
        ${[...days].map(
          ([day, times]) =>
            html`<h2 class="slot-day">${day}</h2>
              <div class="slots">${times.map(slot)}</div>`,
        )}
      </form>
      <nav class="row below">
        ${step > 0 ? html`<a href="${address({ step: step - 1 })}">Earlier</a>` : html`<span></span>`}
        ${step < MOST_PAGES - 1 ? html`<a href="${address({ step: step + 1 })}">Later</a>` : ""}
      </nav>`,
    "timeZone.js",
  );
}

/**
 * Zone names can hold a slash, which is encoded: Europe/Berlin becomes Europe%2FBerlin.
 */
const bookingAddress = ({ page }: OpenPage, zone: string) =>
  `/book/${page.id}?tz=${encodeURIComponent(zone)}`;

/**
 * The time travels as a hidden ISO text in UTC, which the visitor schema accepts again on submit.
 * After an error the fields are filled with what was sent, so nothing has to be typed twice. The
 * length limits on name and email match those in the schema and have to change together.
 */
const detailsPage = (
  found: OpenPage,
  { startsAt, endsAt }: Period,
  zone: string,
  { name = "", email = "", note = "" }: Record<string, string>,
  error?: string,
): Html =>
  visitorPage(
    found.page.title,
    html`${head(found)}
      <form class="card" method="post" action="${bookingAddress(found, zone)}">
        ${errorNote(error)}
        <p>
          <strong>${formatPeriod(startsAt, endsAt, zone)}</strong><br />
          <a class="small" href="?tz=${encodeURIComponent(zone)}">Choose another time</a>
        </p>
        <input type="hidden" name="at" value="${new Date(startsAt).toISOString()}" />
        <input type="hidden" name="tz" value="${zone}" />
        <label>Name <input name="name" autocomplete="name" value="${name}" required maxlength="80" autofocus /></label>
        <label>Email <input name="email" type="email" autocomplete="email" value="${email}" required maxlength="200" /></label>
        <label>What is it about? <textarea name="note">${note}</textarea></label>
        <button class="primary wide">Book</button>
      </form>`,
  );

/**
 * The path is that of the request itself, so the file link leads to the meeting.ics route beneath
 * it.
 */
const bookedPage = (meeting: Meeting, zone: string, path: string, sendsMail: boolean): Html =>
  visitorPage(
    "Booked",
    html`<h1>You're booked</h1>
      <div class="card">
        <p><strong>${meeting.title}</strong></p>
        <p>${formatPeriod(meeting.startsAt, meeting.endsAt, zone)}</p>
        ${meeting.location ? html`<p>${meeting.location}</p>` : ""}
        <a class="button" href="${path}/meeting.ics" download>Add to your calendar</a>
      </div>
      <p class="muted small below">
        ${
          sendsMail
            ? `An invitation is on its way to ${meeting.guests[0]?.email}.`
            : "No mail is sent: add the meeting to your calendar now."
        }
      </p>`,
  );
