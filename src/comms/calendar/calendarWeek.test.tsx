// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { cleanup, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../../../tarnwick-control-plane/testing/testControlPlane.ts";
import { WindowNotices } from "../../app/notices/WindowNotices.tsx";
import { buildSettings } from "../../lib/buildSettings.ts";
import { actAs } from "../../services/testing/actAs.ts";
import { CalendarWeek } from "./CalendarWeek.tsx";
import { NewMeetingForm } from "./NewMeetingForm.tsx";
import {
  addDays,
  busyPeople,
  localDateText,
  localDateTimeText,
  readLocalDateTime,
  weekStart,
} from "./times.ts";

// The clocks change on March 9 and November 2.
vi.stubEnv("TZ", "America/New_York");

/**
 * One control plane and two accounts serve the whole file, so what a test leaves on the server is
 * there for the next one.
 */
let cloud: TestControlPlane;
let ada: TestAccount;
let bob: TestAccount;
beforeAll(async () => {
  cloud = await startTestControlPlane();
  ada = await cloud.signUp("Ada");
  // Passing Ada puts Bob into her workspace, which is why his address is known to the availability
  // check later on.
  bob = await cloud.signUp("Bob", ada);
  // Has to be set before a calendar is rendered, or its requests wouldn't reach the test server.
  buildSettings.controlPlaneBase = cloud.url;
});
afterAll(() => cloud.close());

/**
 * A new QueryClient each time keeps one account from seeing weeks cached for the other.
 * `WindowNotices` is rendered along with it for the questions that moving and cancelling ask.
 */
function showWeek(who: TestAccount) {
  actAs(who);
  return render(
    <QueryClientProvider client={new QueryClient()}>
      <CalendarWeek />
      <WindowNotices />
    </QueryClientProvider>,
  );
}
const press = (name: string | RegExp) => userEvent.click(screen.getByRole("button", { name }));
/**
 * Finds a meeting by the full text of its STRONG element, including the repeat sign, and limits
 * further queries to its list item. Other elements with the same text are passed over.
 */
const rowOf = async (title: string) => {
  const text = await screen.findByText(
    (_text, element) => element?.textContent?.trim() === title && element.tagName === "STRONG",
  );
  return within(text.closest("li") as HTMLElement);
};

it("counts weeks and times by the user's own clock", () => {
  // March 9, 2025 is a Sunday, the last day of the week that began on March 3.
  const sunday = new Date(2025, 2, 9, 23, 30);
  expect(localDateTimeText(weekStart(sunday))).toBe("2025-03-03 00:00");
  // This week has only 167 hours. Adding 7 × 24 hours would land on 01:00 on March 10 instead of
  // midnight.
  expect(localDateTimeText(addDays(weekStart(sunday), 7))).toBe("2025-03-10 00:00");
  expect(localDateTimeText(weekStart(new Date(2025, 2, 10)))).toBe("2025-03-10 00:00");
  // New York is four hours behind UTC once the clocks have changed, so 14:00 becomes 18:00Z. A
  // date alone means midnight, 04:00Z.
  expect(readLocalDateTime("2025-03-10 14:00")?.toISOString()).toBe("2025-03-10T18:00:00.000Z");
  expect(readLocalDateTime("2025-03-10")?.toISOString()).toBe("2025-03-10T04:00:00.000Z");
  // February 30 doesn't exist, and neither does 02:30 on March 9, when the clock jumps from 02:00
  // to 03:00.
  for (const wrong of ["2025-02-30 10:00", "2025-03-09 02:30", "tomorrow", ""]) {
    expect(readLocalDateTime(wrong), wrong).toBeNull();
  }
  const [start, end] = [new Date(2025, 2, 3, 9), new Date(2025, 2, 3, 9, 30)];
  const iso = (...time: [number, number]) => new Date(2025, 2, 3, ...time).toISOString();
  // The meeting runs from 09:00 to 09:30. The first person's busy time begins at 09:29 and
  // overlaps by a minute, while the second one's ends exactly at 09:00, which doesn't count.
  const busy = { a: [[iso(9, 29), iso(10, 0)]], b: [[iso(8, 0), iso(9, 0)]] } as const;
  expect(busyPeople(busy as never, start, end)).toEqual(["a"]);
});

it("suggests no time that has passed to somebody who goes on with a meeting the next day", async () => {
  const form = () =>
    render(<NewMeetingForm week={weekStart(new Date())} sendsMail={false} onDone={() => {}} />);
  const holds = (label: string) => screen.getByLabelText<HTMLInputElement>(label).value;
  form();
  await userEvent.type(screen.getByRole("textbox", { name: "Meeting title" }), "Plan");
  // Unmounts the form without Cancel, so the draft has to survive on its own.
  cleanup();
  const tomorrow = new Date(Date.now() + 86_400_000);
  // Only Date is faked; real timers go on working. The form works out its suggestion while
  // rendering, so the real clock can come back right after.
  vi.useFakeTimers({ toFake: ["Date"], now: tomorrow });
  form();
  vi.useRealTimers();
  // The date may be later than tomorrow, since late in the evening the next hour falls on the
  // following day. Dates written as YYYY-MM-DD compare correctly as text.
  expect([holds("Meeting title"), holds("Date") >= localDateText(tomorrow)]).toEqual(["Plan", true]);
  // Empties the draft, or the next test would type its title after this one.
  await press("Cancel");
});

it("plans a repeating meeting, moves one of its times, and lets the guest answer", async () => {
  showWeek(ada);
  await press("New meeting");
  await userEvent.type(screen.getByRole("textbox", { name: "Meeting title" }), "Plan");
  // Today is surely in the week on the screen, which the suggested next hour may not be late on a
  // Sunday.
  fireEvent.change(screen.getByLabelText("Date"), { target: { value: localDateText(new Date()) } });
  fireEvent.change(screen.getByLabelText("Time"), { target: { value: "09:00" } });
  await press("Repeat: Doesn't repeat");
  await userEvent.click(screen.getByRole("option", { name: "Every week" }));
  const invitees = screen.getByRole("textbox", { name: "Invite people (emails)" });
  // The two spaces after the comma must not produce an empty address.
  await userEvent.type(invitees, "bob@example.com,  guest@else.where");
  expect(screen.getByText(/Only people of this workspace will be told/)).toBeDefined();
  await press("Check availability");
  await screen.findByText(/Not known here: guest@else.where/);
  await userEvent.clear(invitees);
  await userEvent.type(invitees, "bob@example.com");
  await press("Check availability");
  await screen.findByText("Everyone is free.");
  await press("Length: 30 min");
  await userEvent.click(screen.getByRole("option", { name: "1 h" }));
  // The new length changes the question, so the earlier answer disappears without another request.
  expect(screen.queryByText("Everyone is free.")).toBeNull();
  await press("Create");

  const row = await rowOf("Plan ↻");
  expect(row.getByText("09:00–10:00")).toBeDefined();
  const day = localDateText(new Date());
  await userEvent.click(row.getByRole("button", { name: "Move" }));
  const time = await screen.findByRole<HTMLInputElement>("textbox", { name: /Move this one to/ });
  expect(time.value).toBe(`${day} 09:00`);
  await userEvent.clear(time);
  await userEvent.type(time, `${day} 14:15{Enter}`);
  // Only the start was typed; the hour's length is carried over to the new end.
  await screen.findByText("14:15–15:15");
  await press("Undo move");
  await screen.findByText("09:00–10:00");
  cleanup();

  showWeek(bob);
  const invitation = await rowOf("Plan ↻");
  // Bob is a guest, so he gets the answers but no organizer actions.
  expect(invitation.queryByRole("button", { name: "Cancel" })).toBeNull();
  await userEvent.click(invitation.getByRole("button", { name: "No" }));
  await waitFor(() => expect(document.querySelector(".is-declined")).not.toBeNull());
  cleanup();

  showWeek(ada);
  await userEvent.click((await rowOf("Plan ↻")).getByRole("button", { name: "Cancel" }));
  const question = within(await screen.findByRole("alertdialog", { name: "Cancel Plan and every repeat?" }));
  await userEvent.click(question.getByRole("button", { name: "Cancel meeting" }));
  // Also clears the calendar of this meeting for whatever runs next.
  await waitFor(() => expect(screen.queryByText("Plan ↻")).toBeNull());
});

it("makes a booking link and pauses it", async () => {
  showWeek(ada);
  await press("Booking links");
  await screen.findByText("No booking links yet.");
  await press("New link");
  const create = screen.getByRole("button", { name: "Create link" });
  const from = screen.getByLabelText("From");
  await userEvent.clear(from);
  // Equal to the preset end, so the range is empty and the link can't be created.
  await userEvent.type(from, "17:00");
  expect(create).toHaveProperty("disabled", true);
  await userEvent.clear(from);
  await userEvent.type(from, "09:00");
  // Monday to Friday are ticked at first, so these clicks clear them and add Saturday as the only
  // day.
  for (const day of ["Mon", "Tue", "Wed", "Thu", "Fri", "Sat"])
    await userEvent.click(screen.getByLabelText(day));
  await userEvent.click(create);
  await userEvent.click(await screen.findByRole("button", { name: "Pause" }));
  await screen.findByText(/30 min · paused/);
  // Asks the server directly, so the check covers what was stored and not just what is drawn.
  const { pages } = await ada.json<{ pages: object[] }>("/v1/calendar/booking-pages");
  expect(pages).toMatchObject([
    { title: "Meeting", hours: { sat: [["09:00", "17:00"]] }, tz: "America/New_York", active: false },
  ]);
});
