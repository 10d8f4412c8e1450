/*
 * Collects the calendar's migrations and mounts its routes. A single tellGuests is made per mount
 * and passed to the meeting and visitor routes, so both reach guests through the same function.
 */
import type { Group } from "../group.ts";
import { bookingMigrations } from "./bookingPages.ts";
import { mountBookingPages } from "./bookingRoutes.ts";
import { createTellGuests } from "./invitations.ts";
import { mountMeetings } from "./meetingRoutes.ts";
import { meetingMigrations } from "./meetings.ts";
import { mountVisitorPages } from "./visitorPages.ts";

export const calendarGroup: Group = {
  migrations: [meetingMigrations, bookingMigrations],
  mount(app, services) {
    const tellGuests = createTellGuests(services);
    mountMeetings(app, services, tellGuests);
    mountBookingPages(app, services);
    mountVisitorPages(app, services, tellGuests);
  },
};
