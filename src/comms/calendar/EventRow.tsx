/*
 * Draws one calendar event as a list item, with its time, title, answer buttons and actions, and
 * turns clicks into server requests. Requests run through `act`, which also loads the week again,
 * so the row keeps no state and simply redraws from the new `event`. Guests get the answer
 * buttons, while the actions for moving, skipping and cancelling sit in a second component that
 * receives the same two props. Questions are asked before a move, skip or cancel is sent, and
 * declining one sends nothing.
 */
import { askText } from "../../app/controls/askText.ts";
import { Button } from "../../app/controls/Button.tsx";
import { confirmAction, confirmCancelling } from "../../app/notices/notices.ts";
import { useMark } from "../../app/suite/useMark.ts";
import type { CloudQuery } from "../../app/useCloudQuery.ts";
import { downloadTextFile } from "../../services/downloadTextFile.ts";
import {
  type CalendarEvent,
  cancelCalendarEvent,
  changeOccurrence,
  downloadEventIcs,
  type OccurrenceChange,
  RESPONSE_CHOICES,
  respondToEvent,
} from "./client.ts";
import { localDateTimeText, localTimeText, readLocalDateTime } from "./times.ts";

interface EventRowProps {
  event: CalendarEvent;
  /** Makes a change and loads the week again. */
  act: CloudQuery<unknown>["act"];
}

export function EventRow({ event, act }: EventRowProps) {
  const { id, title, location, description, response } = event;
  const [start, end] = [new Date(event.occurrence_start), new Date(event.occurrence_end)];
  const time = event.all_day ? "All day" : `${localTimeText(start)}–${localTimeText(end)}`;
  // Goes through `act` like the changes do, so the week is loaded again after a download too.
  const download = () =>
    act(async () => downloadTextFile(fileName(title), await downloadEventIcs(id), "text/calendar"));
  // `can_change` decides about the organizer actions whenever it is set, so false hides them even
  // from the organizer. Only null or undefined falls back to `organizer`.
  return (
    <li {...useMark(id)} className={`calendar-event ${response === "declined" ? "is-declined" : ""}`}>
      <time dateTime={event.occurrence_start}>{time}</time>
      <span className="calendar-event-text selectable">
        <strong data-tip={description || undefined}>
          {title}
          {event.recurrence && " ↻"}
        </strong>
        <small>
          {event.moved && " · moved"}
          {location && ` · ${location}`}
        </small>
      </span>
      {!event.organizer && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out in a row everywhere
        <span className="calendar-answers" role="group" aria-label={`Your answer to ${title}`}>
          {RESPONSE_CHOICES.map(([choice, label]) => (
            <button
              key={choice}
              type="button"
              aria-pressed={choice === response}
              onClick={() => void act(() => respondToEvent(id, choice))}
            >
              {label}
            </button>
          ))}
        </span>
      )}
      <span className="calendar-actions">
        <Button
          variant="quiet"
          data-tip="Save as a file for another calendar"
          onClick={() => void download()}
        >
          .ics
        </Button>
        {(event.can_change ?? event.organizer) && <OrganizerActions event={event} act={act} />}
      </span>
    </li>
  );
}

function OrganizerActions({ event, act }: EventRowProps) {
  const { id, title, recurrence, occurrence_key: key } = event;
  // Addresses one occurrence of the series by its key. Move, Skip and Undo move are drawn only
  // when there is a key, so the fallback merely satisfies the type.
  const change = (to: OccurrenceChange) => act(() => changeOccurrence(id, key ?? "", to));

  const move = async () => {
    const start = new Date(event.occurrence_start);
    const question = "Move this one to (YYYY-MM-DD HH:MM, your time)";
    const answer = await askText(question, localDateTimeText(start));
    const moved = answer && readLocalDateTime(answer, localTimeText(start));
    // A dismissed question and an answer that can't be read as a time both end here, before
    // anything is sent.
    if (!moved) return;
    // Keeps the length: 09:00–10:00 moved to 14:15 adds the old 60 minutes and ends at 15:15.
    const end = new Date(moved.getTime() + Date.parse(event.occurrence_end) - start.getTime());
    await change({ starts_at: moved.toISOString(), ends_at: end.toISOString() });
  };
  const skip = async () => {
    if (await confirmAction({ title: `Skip ${title} on this day only?`, confirmLabel: "Skip" })) {
      await change({ cancel: true });
    }
  };
  // Deletes the event by its id, which for a repeating one takes the whole series with it.
  // Skipping a single day goes through `change` instead.
  const cancel = async () => {
    const question = recurrence ? `Cancel ${title} and every repeat?` : `Cancel ${title}?`;
    if (await confirmCancelling(question, "meeting")) await act(() => cancelCalendarEvent(id));
  };
  return (
    <>
      {recurrence && key && (
        <>
          <Button variant="quiet" data-tip="Move just this one" onClick={() => void move()}>
            Move
          </Button>
          <Button variant="quiet" data-tip="Skip just this one" onClick={() => void skip()}>
            Skip
          </Button>
          {event.moved && (
            <Button variant="quiet" onClick={() => void change({ reset: true })}>
              Undo move
            </Button>
          )}
        </>
      )}
      <Button variant="quiet" onClick={() => void cancel()}>
        Cancel
      </Button>
    </>
  );
}

/**
 * Keeps ASCII letters, digits, underscores, spaces and hyphens: "Q3: Plan/Draft" becomes "Q3
 * PlanDraft.ics". A title with none of these left, such as one in Cyrillic, becomes "meeting.ics".
 */
const fileName = (title: string) => `${title.replace(/[^\w -]/g, "").trim() || "meeting"}.ics`;
