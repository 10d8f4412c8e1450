/*
 * Turns the shown URL and the captured events into plain text for an agent, with one line added
 * for each event told. Without a URL, the events are not looked at.
 */
import { getShownBrowserUrl } from "./address.ts";
import { type DevtoolsEvent, getDevtoolsEvents, isErrorEvent } from "./events.ts";

const TOLD_EVENTS = 40;

function eventLine(event: DevtoolsEvent): string {
  if (event.kind === "console") return `[console.${event.level}] ${event.text}`;
  // Anything but a console event is treated as a network one, for example "[net GET 0] /a
  // (refused)".
  const { method, status, url, error } = event;
  return `[net ${method} ${status}] ${url}${error ? ` (${error})` : ""}`;
}

/** What an agent is told for "@browser": the page and its recent events, errors alone when there are any. */
export function browserContextText(): string {
  const url = getShownBrowserUrl();
  if (!url) return "@browser: no page has been opened in the integrated browser yet.";
  // Cut before filtering: an error followed by 40 newer events is no longer told, even if those
  // hold no error.
  const recent = getDevtoolsEvents().slice(-TOLD_EVENTS);
  const errors = recent.filter(isErrorEvent);
  const told = errors.length > 0 ? errors : recent;
  return [
    `@browser current URL: ${url}`,
    ...(told.length > 0
      ? ["Recent DevTools events:", ...told.map(eventLine)]
      : ["(No console/network activity captured yet — open the page in the integrated browser.)"]),
  ].join("\n");
}
