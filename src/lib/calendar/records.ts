/** Meetings and booking links as the control plane sends them. */

/** One time that a meeting takes place. */
export interface CalendarEvent {
  /** Of the meeting: the same for all its times. */
  id: string;
  title: string;
  location: string;
  description: string;
  all_day: boolean;
  occurrence_start: string;
  occurrence_end: string;
  /** Names this time among those of a repeating meeting. */
  occurrence_key?: string;
  recurrence: Recurrence | null;
  /** The user organizes it. */
  organizer: boolean;
  /** The user may move and cancel it. Earlier versions of the control plane leave that to the organizer. */
  can_change?: boolean;
  response?: EventResponse | null;
  moved: boolean;
}

export const FREQUENCIES = ["daily", "weekly", "monthly"] as const;
export interface Recurrence {
  freq: (typeof FREQUENCIES)[number];
  interval: number;
}

export const RESPONSES = ["accepted", "tentative", "declined"] as const;
export type EventResponse = (typeof RESPONSES)[number];

export const BOOKING_DAYS = ["mon", "tue", "wed", "thu", "fri", "sat", "sun"] as const;
export type BookingDay = (typeof BOOKING_DAYS)[number];

export interface BookingPageFields {
  title: string;
  duration_min: number;
  hours: Partial<Record<BookingDay, [from: string, to: string][]>>;
  min_notice_min: number;
  location: string;
  tz: string;
}
export interface BookingPage extends BookingPageFields {
  id: string;
  url: string;
  active: boolean;
}

export interface Booking {
  id: string;
  name: string;
  email: string;
  starts_at: string;
  cancelled?: boolean;
  note?: string;
}
