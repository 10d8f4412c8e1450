/*
 * Lets account holders create, list, pause and delete their booking links and see who has booked.
 * Requests are checked by the schemas, renamed from the snake_case of the API to the fields of
 * bookingPages.ts, and turned back by toReply. Routes that name a link load it with
 * findBookingPage first: that ties it to the calling account, which the functions called
 * afterwards don't check.
 */
import { z } from "zod";
import {
  BOOKING_DAYS,
  type Booking,
  type BookingPage as BookingPageRecord,
} from "../../src/lib/calendar/records.ts";
import type { App, Services } from "../group.ts";
import { timeOfDay, timeZone } from "../shared/timeZones.ts";
import { valid } from "../shared/validation.ts";
import {
  type BookingPage,
  createBookingPage,
  deleteBookingPage,
  findBookingPage,
  listBookingPages,
  listBookings,
  setBookingPageActive,
} from "./bookingPages.ts";

/**
 * The two times are compared as they come, so a period can't run past midnight: 22:00 to 02:00 is
 * refused, and so is one that starts and ends at the same time.
 */
const openHours = z
  .tuple([timeOfDay, timeOfDay])
  .refine(([from, to]) => from < to, "The end must be after the start.");
/**
 * Days may be left out, and a day can have up to ten periods. A meeting lasts at most a day (1,440
 * minutes) and the notice is at most 60 days (86,400 minutes), which stays below the 84 days that
 * can be booked ahead.
 */
const newPage = z.object({
  title: z.string().trim().min(1, "Give the link a title.").max(200),
  duration_min: z
    .int()
    .min(5)
    .max(24 * 60),
  hours: z.partialRecord(z.enum(BOOKING_DAYS), z.array(openHours).max(10)),
  min_notice_min: z
    .int()
    .min(0)
    .max(60 * 24 * 60),
  location: z.string().trim().max(300).default(""),
  tz: timeZone,
});

export function mountBookingPages(app: App, { db, address }: Services): void {
  // The link is built from the current address for each reply and isn't stored, so it follows a
  // change of address.
  const toReply = (page: BookingPage): BookingPageRecord => ({
    id: page.id,
    title: page.title,
    duration_min: page.durationMin,
    hours: page.hours,
    min_notice_min: page.minNoticeMin,
    location: page.location,
    tz: page.timeZone,
    url: `${address()}/book/${page.id}`,
    active: page.active,
  });

  app.get("/v1/calendar/booking-pages", (c) =>
    c.json({ pages: listBookingPages(db, c.var.account).map(toReply) }),
  );

  app.post("/v1/calendar/booking-pages", valid("json", newPage), (c) => {
    // Only the three names that differ are taken out; title, hours and location pass through
    // unchanged.
    const { duration_min, min_notice_min, tz, ...fields } = c.req.valid("json");
    const offer = { durationMin: duration_min, minNoticeMin: min_notice_min, timeZone: tz };
    return c.json(toReply(createBookingPage(db, c.var.account, { ...fields, ...offer })), 201);
  });

  app.patch("/v1/calendar/booking-pages/:id", valid("json", z.object({ active: z.boolean() })), (c) => {
    const page = findBookingPage(db, c.var.account, c.req.param("id"));
    const { active } = c.req.valid("json");
    setBookingPageActive(db, page, active);
    // Answers with the page as loaded plus the new state, which saves reading it again.
    return c.json(toReply({ ...page, active }));
  });

  app.delete("/v1/calendar/booking-pages/:id", (c) => {
    deleteBookingPage(db, findBookingPage(db, c.var.account, c.req.param("id")));
    return c.body(null, 204);
  });

  app.get("/v1/calendar/booking-pages/:id/bookings", (c) => {
    const page = findBookingPage(db, c.var.account, c.req.param("id"));
    // A booking has no state of its own for this: it counts as cancelled when its meeting is gone.
    const bookings = listBookings(db, page).map(
      ({ id, name, email, note, startsAt, meetingId }): Booking => ({
        id,
        name,
        email,
        note,
        starts_at: new Date(startsAt).toISOString(),
        cancelled: meetingId === null,
      }),
    );
    return c.json({ bookings });
  });
}
