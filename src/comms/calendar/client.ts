export * from "../../lib/calendar/records.ts";

import type {
  Booking,
  BookingPage,
  BookingPageFields,
  CalendarEvent,
  EventResponse,
  Recurrence,
} from "../../lib/calendar/records.ts";
import { moduleRequest } from "../../services/controlPlane/client.ts";
import { userTimeZone } from "./times.ts";

/**
 * The value that is sent, then its label. `as const` keeps the values as literals, so that a
 * choice fits the type `respondToEvent` expects.
 */
export const RESPONSE_CHOICES = [
  ["accepted", "Yes"],
  ["tentative", "Maybe"],
  ["declined", "No"],
] as const;

export interface NewMeeting {
  title: string;
  starts_at: string;
  ends_at: string;
  location: string;
  description: string;
  attendees: string[];
  recurrence: Recurrence | null;
}

/**
 * Exactly one of three: new times, skipping the occurrence, or returning it to its place in the
 * series.
 */
export type OccurrenceChange = { starts_at: string; ends_at: string } | { cancel: true } | { reset: true };

/** By address, from and to; who isn't known here is missing. */
export type BusyTimes = Record<string, [start: string, end: string][]>;

/**
 * The paths below are relative to this prefix. `unknown` words a failure from its status alone.
 */
const calendarRequest = moduleRequest("/v1/calendar", {
  unknown: (status) => `Calendar request failed (${status})`,
});
/**
 * Encoding keeps an id within one path segment: "a/b" becomes "a%2Fb".
 */
const eventPath = (id: string) => `/events/${encodeURIComponent(id)}`;
const pagePath = (id: string) => `/booking-pages/${encodeURIComponent(id)}`;
/**
 * Sends both ends as UTC instants. `toISOString` throws on an invalid Date, so callers must have
 * checked theirs.
 */
const rangeQuery = (start: Date, end: Date) =>
  `start=${encodeURIComponent(start.toISOString())}&end=${encodeURIComponent(end.toISOString())}`;

export interface EventList {
  events: CalendarEvent[];
  /** Guests outside the workspace are told by mail. */
  sends_mail?: boolean;
}

export const listCalendarEvents = (start: Date, end: Date, signal?: AbortSignal) =>
  calendarRequest<EventList>(`/events?${rangeQuery(start, end)}`, { signal });

/**
 * The times are UTC instants that don't tell the user's zone, so it is sent beside them.
 */
export const createCalendarEvent = (fields: NewMeeting) =>
  calendarRequest("/events", { method: "POST", body: { tz: userTimeZone(), ...fields } });

export const respondToEvent = (id: string, response: EventResponse) =>
  calendarRequest(`${eventPath(id)}/respond`, { method: "POST", body: { response } });

export const cancelCalendarEvent = (id: string) => calendarRequest(eventPath(id), { method: "DELETE" });

/**
 * `occurrence` is the key from the event and names which repeat is meant; the change is spread
 * next to it in the body.
 */
export const changeOccurrence = (id: string, occurrence: string, change: OccurrenceChange) =>
  calendarRequest(`${eventPath(id)}/occurrence`, { method: "POST", body: { occurrence, ...change } });

/**
 * The answer is a calendar file, not JSON, so it is asked for as text.
 */
export const downloadEventIcs = (id: string) =>
  calendarRequest<string>(`${eventPath(id)}/ics`, { answersText: true });

export const getFreeBusy = async (emails: string[], start: Date, end: Date): Promise<BusyTimes> => {
  // The addresses travel as one comma-separated value. That works because `addressesIn` splits at
  // commas, so none of them contains one.
  const query = `emails=${encodeURIComponent(emails.join(","))}&${rangeQuery(start, end)}`;
  return (await calendarRequest<{ busy: BusyTimes }>(`/freebusy?${query}`)).busy;
};

/**
 * Passed directly to `useCloudQuery`, so the signal has to stay the first parameter.
 */
export const listBookingPages = async (signal?: AbortSignal) =>
  (await calendarRequest<{ pages: BookingPage[] }>("/booking-pages", { signal })).pages;

export const createBookingPage = (fields: BookingPageFields) =>
  calendarRequest("/booking-pages", { method: "POST", body: fields });

/**
 * Only `active` can be changed here; false pauses the link and true resumes it.
 */
export const updateBookingPage = (id: string, changes: { active: boolean }) =>
  calendarRequest(pagePath(id), { method: "PATCH", body: changes });

export const deleteBookingPage = (id: string) => calendarRequest(pagePath(id), { method: "DELETE" });

/**
 * The id comes first here, so callers wrap this to hand over the query's signal.
 */
export const listBookings = async (id: string, signal?: AbortSignal) =>
  (await calendarRequest<{ bookings: Booking[] }>(`${pagePath(id)}/bookings`, { signal })).bookings;
