/*
 * Shows one week of the calendar by day, with the form for a new meeting and the booking links
 * opened on demand. The day held in `usePlace` decides the week: it is brought to the week's
 * start, which names the query and bounds what is loaded. The events are then spread over seven
 * sections by local date. Each row gets the query's `act`, and finishing the form reloads the
 * week.
 */
import { useRef, useState } from "react";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { useFocusBack } from "../../app/useFocusBack.ts";
import { usePlace } from "../../app/usePlace.ts";
import { BookingLinks } from "./booking/BookingLinks.tsx";
import { listCalendarEvents } from "./client.ts";
import { EventRow } from "./EventRow.tsx";
import { NewMeetingForm } from "./NewMeetingForm.tsx";
import { weekPlace } from "./places.ts";
import { addDays, localDateText, weekStart } from "./times.ts";
import "./calendarWeek.css";

const DAYS = [0, 1, 2, 3, 4, 5, 6];

export function CalendarWeek() {
  // May be any day of the week, or null for the current week, which is what "Today" sets.
  const [day, setStart] = usePlace(weekPlace);
  const start = weekStart(day ?? new Date());
  const [isCreating, setCreating] = useState(false);
  const [showsLinks, setShowsLinks] = useState(false);
  // Sits on a wrapper that is drawn also while the form is closed, so the ref has an element
  // before and after.
  const form = useRef<HTMLDivElement>(null);
  useFocusBack(form, isCreating);
  const [linksError, setLinksError] = useState<string | null>(null);
  const week = useCloudQuery(["calendar", localDateText(start)], (signal) =>
    listCalendarEvents(start, addDays(start, 7), signal),
  );
  const today = localDateText(new Date());
  // Compares local dates, not instants, and looks at the start alone: a meeting from 23:30 on
  // Monday to 00:30 stands under Monday only.
  const eventsOf = (day: Date) =>
    week.data?.events.filter(
      (event) => localDateText(new Date(event.occurrence_start)) === localDateText(day),
    ) ?? [];
  // One line serves both sources; an error of the week hides one of the booking links.
  const error = week.error ?? linksError;

  return (
    <div className="calendar">
      <div className="calendar-bar">
        <IconButton icon="chevron-left" label="Previous week" onClick={() => setStart(addDays(start, -7))} />
        <h3>{weekText(start)}</h3>
        <IconButton icon="chevron-right" label="Next week" onClick={() => setStart(addDays(start, 7))} />
        <Button variant="quiet" onClick={() => setStart(null)}>
          Today
        </Button>
        <span className="calendar-bar-end">
          <Button
            aria-expanded={showsLinks}
            onClick={() => {
              setShowsLinks(!showsLinks);
              // The links report their error up to here, so it would outlast them if switching
              // them didn't clear it.
              setLinksError(null);
            }}
          >
            Booking links
          </Button>
          <Button variant="primary" icon="plus" onClick={() => setCreating(true)}>
            New meeting
          </Button>
        </span>
      </div>
      {error && (
        <p className="calendar-error selectable" role="alert">
          {error}
        </p>
      )}
      <div ref={form}>
        {isCreating && (
          <NewMeetingForm
            week={start}
            sendsMail={week.data?.sends_mail}
            onDone={() => {
              setCreating(false);
              // The loaded week dates from before the form was used, so it is fetched again.
              void week.reload();
            }}
          />
        )}
      </div>
      {showsLinks && <BookingLinks onError={setLinksError} />}
      {DAYS.map((offset) => addDays(start, offset)).map((day) => (
        <section
          key={day.getTime()}
          className={`calendar-day ${localDateText(day) === today ? "is-today" : ""}`}
        >
          <h4>{day.toLocaleDateString([], { weekday: "long", day: "numeric", month: "short" })}</h4>
          <ul>
            {eventsOf(day).map((event) => (
              <EventRow key={`${event.id} ${event.occurrence_key}`} event={event} act={week.act} />
            ))}
            {week.data && eventsOf(day).length === 0 && <li className="calendar-free">—</li>}
          </ul>
        </section>
      ))}
    </div>
  );
}

function weekText(start: Date): string {
  // The last day is 6 after the first, since 7 is already the next week's start.
  const [first, last] = [start, addDays(start, 6)];
  // `as const` keeps the literal types that the date options ask for; plain strings would not
  // type-check.
  const month = { day: "numeric", month: "short" } as const;
  // Only the end bears a year, so a week from 29 December to 4 January shows the new one.
  return `${first.toLocaleDateString([], month)} – ${last.toLocaleDateString([], { ...month, year: "numeric" })}`;
}
