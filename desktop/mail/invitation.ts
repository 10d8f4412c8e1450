/** What a calendar program has put into a mail only as a file for other calendars: what, when and where. */
import type { Attachment } from "mailparser";

const isCalendar = ({ contentType }: Attachment) => /^(text\/calendar|application\/ics)\b/i.test(contentType);

/** "" for a mail without an event, or with one that can't be read. */
export async function invitationText(attachments: readonly Attachment[], locale?: string): Promise<string> {
  const file = attachments.find(isCalendar);
  if (!file) return "";
  const { default: ICAL } = await import("ical.js");
  try {
    const calendar = new ICAL.Component(ICAL.parse(file.content.toString("utf8")));
    for (const zone of calendar.getAllSubcomponents("vtimezone")) ICAL.TimezoneService.register(zone);
    const component = calendar.getFirstSubcomponent("vevent");
    if (!component) return "";
    const { summary, startDate, endDate, location } = new ICAL.Event(component);
    const clock = new Intl.DateTimeFormat(locale, {
      dateStyle: "full",
      ...(!startDate.isDate && { timeStyle: "short" }),
    });
    const [start, end] = [startDate.toJSDate(), endDate.toJSDate()];
    // The end of a whole day is the beginning of the next one.
    const time = clock.formatRange(start, startDate.isDate ? new Date(end.getTime() - 1) : end);
    return [summary, time, location].filter(Boolean).join("\n");
  } catch {
    return "";
  }
}
