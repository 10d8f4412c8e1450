/*
 * Tells the guests of a meeting that it was set up, changed or called off. createTellGuests
 * registers the mail job once and returns the function that the routes call: it notifies members
 * at once and queues one letter per guest. The letter carries the finished calendar file, so it
 * can still go out after the meeting has been deleted. Invitations are checked against the
 * database again just before they are sent.
 */
import type { Target } from "../../src/lib/target.ts";
import { findMember } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { RETRY_LETTER } from "../jobs/jobs.ts";
import type { OutgoingMail } from "../mail/mail.ts";
import { notify } from "../notifications/notifications.ts";
import { formatPeriod } from "../shared/timeZones.ts";
import { calendarFile, type Method } from "./calendarFile.ts";
import type { Meeting } from "./meetings.ts";

interface News {
  /** "Ada invited you to “Plan”" */
  title: string;
  /** Default: when the meeting takes place. */
  body?: string;
  method: Exclude<Method, "publish">;
}

export type TellGuests = (meeting: Meeting, news: News) => void;

const MAIL = "calendar-mail";
type Letter = Pick<OutgoingMail, "subject" | "text" | "replyTo" | "calendar"> & {
  to: string;
  /** The id of a meeting, which may be cancelled before the mail server takes the invitation. */
  invitesTo?: string;
};

/**
 * Guests from the workspace are told in the application; with a mail account, all are told by mail as well, so that
 * the meeting gets into the calendar that they use.
 */
export function createTellGuests({ db, jobs, mail }: Services): TellGuests {
  // Only invitations carry invitesTo, so a cancellation always goes out, even though its meeting
  // is gone by then.
  const isOutdated = ({ to, invitesTo }: Letter) =>
    invitesTo !== undefined &&
    !db.get(
      "SELECT 1 FROM meeting_guests WHERE meeting_id = ? AND email = ? AND has_left = 0",
      invitesTo,
      to,
    );
  const send = async ({ id, input }: { id: string; input: Letter }) => {
    if (isOutdated(input)) return;
    const { invitesTo: _meeting, ...letter } = input;
    await mail.send({ ...letter, id });
  };
  jobs.define(MAIL, send, {
    retryAfter: RETRY_LETTER,
    // The job runs under the organizer's account, so a letter that couldn't be delivered is
    // reported to the organizer.
    onFailure: ({ to, subject, invitesTo }, body, { accountId }) =>
      notify(db, accountId, {
        title: `${to} got no mail: “${subject}”`,
        body,
        ...(invitesTo && { target: eventTarget(invitesTo) }),
      }),
  });

  return (meeting, { title, method, body = meetingTime(meeting) }) => {
    const mails = mail.ready;
    // A cancelled meeting can't be opened any more, so its notice has no target.
    const notice = { title, body, ...(method === "request" && { target: eventTarget(meeting.id) }) };
    const text = [body, meeting.location, meeting.description].filter(Boolean).join("\n\n");
    for (const { email } of meeting.guests) {
      const member = findMember(db, meeting.tenantId, email);
      if (member) notify(db, member.id, notice);
      if (!mails) continue;
      const letter: Letter = {
        to: email,
        subject: title,
        text,
        replyTo: meeting.organizer.email,
        ...(method === "request" && { invitesTo: meeting.id }),
        calendar: { method, content: calendarFile(meeting, method) },
      };
      jobs.start(MAIL, { accountId: meeting.accountId, tenantId: meeting.tenantId, input: letter });
    }
  };
}

export const eventTarget = (id: string): Target => ({ module: "spaces", kind: "event", id });

/**
 * A repeating meeting is described by its first time: weekly with interval 1 adds "every week",
 * while interval 2 adds just "repeating".
 */
function meetingTime({ startsAt, endsAt, timeZone, recurrence }: Meeting): string {
  const repeats = { daily: "every day", weekly: "every week", monthly: "every month" };
  const first = formatPeriod(startsAt, endsAt, timeZone);
  if (!recurrence) return first;
  return `${first}, ${recurrence.interval === 1 ? repeats[recurrence.freq] : "repeating"}`;
}
