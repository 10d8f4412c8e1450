// @vitest-environment jsdom
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { createMail, type Mail } from "../../../desktop/mail/mail.ts";
import { deliver } from "../../../system/testing/deliverMail.ts";
import { createFakeKeychain } from "../../../system/testing/fakeKeychain.ts";
import {
  createCertificate,
  type ImapServer,
  PASSWORD,
  startImapServer,
  startSmtpServer,
} from "../../../system/testing/mailServers.ts";
import { MailPage } from "./MailPage.tsx";

/**
 * Shared by all tests here, mailbox included. A test therefore has to clear away the mail it
 * delivered, or the next one finds it in its list.
 */
let folder: string;
let imap: ImapServer;
let smtp: Awaited<ReturnType<typeof startSmtpServer>>;
let mail: Mail;

// The order matters: both servers need the certificate, and connect needs their ports and the mail
// object.
beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), "tarnwick-mailpage-"));
  const certificate = createCertificate(folder);
  smtp = await startSmtpServer(certificate);
  imap = await startImapServer(folder, certificate);
  mail = createMail(folder, createFakeKeychain());
  await connect("tester@example.com");
});
afterAll(async () => {
  // Closes the client before its servers, and removes the folder once nothing uses it. The
  // question marks let this run even when the setup failed halfway.
  await mail?.close();
  await Promise.all([imap?.stop(), smtp?.stop()]);
  rmSync(folder, { recursive: true, force: true });
});
beforeEach(() => {
  // The list calls this on each selection, and jsdom doesn't implement it.
  Element.prototype.scrollIntoView = () => {};
  // Set anew before each test, as several of them replace it with a version of their own.
  vi.stubGlobal("tarnwick", { mail });
});

/**
 * Every address logs in as the same user on the same servers, so a second account sees the same
 * mailbox.
 */
const connect = (email: string) => {
  const server = (port: number) => ({ host: "localhost", port, secure: false });
  return mail.add({
    email,
    password: PASSWORD,
    user: "tester",
    imap: server(imap.port),
    smtp: server(smtp.port),
  });
};
/**
 * A new client each time, so that no list cached by an earlier test shows up.
 */
const showPage = () =>
  render(
    <QueryClientProvider client={new QueryClient()}>
      <MailPage />
    </QueryClientProvider>,
  );
const subjects = () => [...document.querySelectorAll(".mail-row-subject")].map((row) => row.textContent);
/**
 * Undefined when no message is open, which is how tests check for an empty reader.
 */
const opened = () => document.querySelector(".mail-reader h2")?.textContent;
const press = (keys: string) => userEvent.keyboard(keys);
const shows = (subject: string | undefined) => waitFor(() => expect(opened()).toBe(subject));

it("is worked through with single keys", async () => {
  for (const subject of ["one", "two", "three"]) {
    // The length of the subject gives the day: "one" and "two" fall on the 3rd, at one and two
    // o'clock, and "three" on the 5th. Newest first, that is three, two, one.
    const date = new Date(2025, 0, subject.length, subject === "two" ? 2 : 1);
    await deliver(imap.maildir, { from: "ann@example.com", subject, text: subject, date });
  }
  showPage();
  await waitFor(() => expect(subjects()).toEqual(["three", "two", "one"]));
  // With nothing selected yet, the key begins at the top of the list.
  await press("k");
  await shows("three");
  await press("jj");
  await shows("one");
  // At the last message there is nowhere further to go, so the star lands on "one".
  await press("j");
  await press("s");
  await screen.findByRole("img", { name: "Starred" });

  // Once the slash has moved the focus to the search field, j, k and e are plain letters. Escape
  // leaves the field with its text kept.
  await press("/jke{Escape}");
  expect(screen.getByRole("textbox", { name: "Search mail" })).toHaveProperty("value", "jke");
  await press("r");
  await screen.findByRole("heading", { name: "Re: one" });
  // While the reply is being written, the key must not archive the mail behind it: all three stay
  // listed.
  await press("e");
  expect(subjects()).toHaveLength(3);
  await userEvent.click(screen.getByRole("button", { name: "Discard" }));

  // With the draft gone the key archives again, and the neighbour of the archived mail opens.
  await press("e");
  await shows("two");
  // Fails a single time: the message has to stay open and listed, and the same key works at the
  // next try.
  vi.spyOn(mail, "archive").mockRejectedValueOnce(new Error("The server is full."));
  await press("e");
  expect((await screen.findByRole("status")).textContent).toBe("The server is full.");
  await shows("two");
  expect(subjects()).toEqual(["three", "two"]);
  await press("e");
  await shows("three");
  await press("e");
  await shows(undefined);
  await screen.findByText("Nothing here.");
});

it("goes on with older mail once all that was listed is archived", async () => {
  for (const subject of ["older", "newer"]) await deliver(imap.maildir, { from: "ann@example.com", subject });
  // Answers with one mail at a time, so that archiving it empties the list while an older one is
  // still on the server.
  const list = (request: object) => mail.list({ ...request, limit: 1 });
  vi.stubGlobal("tarnwick", { mail: { ...mail, list } });
  showPage();
  await waitFor(() => expect(subjects()).toEqual(["newer"]));
  // Counts the unread mail that isn't listed as well: two, though one row is shown.
  screen.getByRole("img", { name: "2 unread" });
  await press("j");
  await shows("newer");
  await screen.findByRole("img", { name: "1 unread" });
  await press("e");
  // Nobody pressed Refresh: the emptied list has to be read again by itself.
  await waitFor(() => expect(subjects()).toEqual(["older"]));
  await press("j");
  await shows("older");
  await press("e");
  await screen.findByText("Nothing here.");
});

it("takes keys for a mail that is chosen beside a draft", async () => {
  for (const subject of ["answered", "chosen"])
    await deliver(imap.maildir, { from: "ann@example.com", subject });
  showPage();
  await userEvent.click(await screen.findByText("answered"));
  await shows("answered");
  await press("r");
  const heading = await screen.findByRole("heading", { name: "Re: answered" });
  // Somebody who believes to be writing.
  (document.activeElement as HTMLElement).blur();
  // The focus is lost, but the draft was the last thing in use, so nothing may be archived. Both
  // mails are still there for the next steps.
  await press("e");
  // Choosing a mail in the list gives the keys back to it, though the draft stays on the page.
  await userEvent.click(screen.getByText("chosen"));
  await shows("chosen");
  await press("e");
  await waitFor(() => expect(subjects()).toEqual(["answered"]));
  expect(heading.isConnected).toBe(true);
  await press("e");
  await screen.findByText("Nothing here.");
  // Drafts are stored outside the page, so one left open could turn up in the next test.
  await userEvent.click(screen.getByRole("button", { name: "Discard" }));
});

it("brings new mail every two minutes, also to who opens one after the other", async () => {
  // Only intervals are faked: the poll can be moved on by hand while the servers work in real
  // time.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  await deliver(imap.maildir, { from: "ann@example.com", subject: "old" });
  showPage();
  await screen.findByText("old");
  await deliver(imap.maildir, { from: "ann@example.com", subject: "new" });
  // 100 seconds before opening a message and 20 after it make the 120 of the poll. Opening changes
  // the list's data, which would start a query's own timer anew and put off the new mail.
  vi.advanceTimersByTime(100_000);
  await press("j");
  await shows("old");
  vi.advanceTimersByTime(20_000);
  await waitFor(() => expect(subjects()).toEqual(["new", "old"]));
  for (const left of ["new", undefined]) {
    await press("e");
    await shows(left);
  }
});

/** As another program would. */
function deleteElsewhere(subject: string): void {
  // A maildir keeps messages in two folders, "new" and "cur", and the file may be in either.
  const files = ["cur", "new"].flatMap((part) =>
    readdirSync(path.join(imap.maildir, part)).map((name) => path.join(imap.maildir, part, name)),
  );
  // The carriage return ends the header line, so a longer subject with the same beginning doesn't
  // match.
  const isDeleted = (file: string) => readFileSync(file, "utf8").includes(`Subject: ${subject}\r`);
  rmSync(files.find(isDeleted) ?? "");
}

it("lists a message no more that turns out to be gone, and no failure that is past", async () => {
  for (const subject of ["left", "deleted"])
    await deliver(imap.maildir, { from: "ann@example.com", subject });
  showPage();
  await screen.findByText("deleted");
  deleteElsewhere("deleted");
  // The list still has the row, and only opening it shows that the message is gone. The row then
  // has to disappear as well.
  await userEvent.click(screen.getByText("deleted"));
  expect((await screen.findByRole("status")).textContent).toBe("That message is gone.");
  await waitFor(() => expect(subjects()).toEqual(["left"]));

  // A single failed refresh brings up the alert; after that the real function is put back.
  const list = vi.spyOn(mail, "list").mockRejectedValueOnce(new Error("The server is away."));
  await userEvent.click(screen.getByRole("button", { name: "Refresh" }));
  await screen.findByRole("alert");
  list.mockRestore();
  await userEvent.click(screen.getByText("left"));
  // Opening a message proves that the server answers again, so the alert has to go without another
  // refresh.
  await shows("left");
  await waitFor(() => expect(screen.queryByRole("alert")).toBeNull());
  await press("e");
  await screen.findByText("Nothing here.");
});

it("shows the day instead of the time from midnight on", async () => {
  onTestFinished(() => void vi.useRealTimers());
  await deliver(imap.maildir, { from: "ann@example.com", subject: "late", text: "late" });
  showPage();
  const time = async () =>
    (await screen.findByText("late")).parentElement?.querySelector("time")?.textContent;
  expect(await time()).toMatch(/^\d+:\d\d/);
  // Only the date is faked, one day ahead (86,400,000 ms). The message is unchanged, yet its row
  // must turn from a time of day to a month and day.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 86_400_000 });
  await userEvent.click(screen.getByRole("button", { name: "Refresh" }));
  await waitFor(async () => expect(await time()).toMatch(/^[A-Z][a-z]+ \d+/));
  // Clears the mailbox directly on disk, as this test never opens the message to archive it.
  deleteElsewhere("late");
});

it("says once that a message is gone, and no more above the next one", async () => {
  for (const subject of ["left", "deleted"])
    await deliver(imap.maildir, { from: "ann@example.com", subject });
  showPage();
  await userEvent.click(await screen.findByText("deleted"));
  await shows("deleted");
  // Deleted after it was opened, so that archiving is the first step to find it missing.
  deleteElsewhere("deleted");
  await press("e");
  await waitFor(() => expect(subjects()).toEqual(["left"]));
  // No neighbour opens here, so the notice stands alone until the user moves on.
  await waitFor(() => expect(opened()).toBeUndefined());
  expect((await screen.findByRole("status")).textContent).toBe("That message is gone.");
  await press("j");
  await shows("left");
  // The notice belonged to the message that is gone and must not stay above this one.
  expect(screen.queryByRole("status")).toBeNull();
  await press("e");
  await screen.findByText("Nothing here.");
});

it("says above no other message what became of one that was handed on", async () => {
  for (const subject of ["last", "next", "handed on"])
    await deliver(imap.maildir, { from: "ann@example.com", subject });
  // An error answer for every request, so that each click on the CRM button ends in a notice with
  // the text of its detail.
  const answer = { status: 422, statusText: "", headers: {}, body: '{"detail":"The CRM is full."}' };
  vi.stubGlobal("tarnwick", { mail, fetch: async () => answer });
  showPage();
  await userEvent.click(await screen.findByText("handed on"));
  // Two ways to leave a message: j moves from "handed on" to "next", and e archives "next" and
  // opens "last". Neither may carry the notice along.
  for (const [key, next] of Object.entries({ j: "next", e: "last" })) {
    await userEvent.click(await screen.findByRole("button", { name: "Add to CRM" }));
    expect((await screen.findByRole("status")).textContent).toBe("The CRM is full.");
    await press(key);
    await shows(next);
    expect(screen.queryByRole("status")).toBeNull();
  }
  await press("e");
  // "last" was at the end of the list, so the one above it opens.
  await shows("handed on");
  await press("e");
  await screen.findByText("Nothing here.");
});

it("calls no mailbox empty before it knows the accounts", async () => {
  // The first question for the accounts fails, before any list can be asked for.
  const accounts = vi.fn().mockRejectedValueOnce(new Error("The disk doesn't answer."));
  vi.stubGlobal("tarnwick", { mail: { ...mail, accounts } });
  showPage();
  // Looked up without waiting: the hint has to be there from the first render.
  screen.getByText("Loading…");
  expect((await screen.findByRole("alert")).textContent).toBe("The disk doesn't answer.");
  expect(screen.queryByText("Nothing here.")).toBeNull();
  // From here on the real accounts are given, so Refresh is enough to recover.
  accounts.mockImplementation(mail.accounts);
  await userEvent.click(screen.getByRole("button", { name: "Refresh" }));
  await waitFor(() => expect(screen.queryByRole("alert")).toBeNull());
});

it("touches no other message when the open one has got another number", async () => {
  for (const subject of ["first", "second", "third"])
    await deliver(imap.maildir, { from: "ann@example.com", subject, text: subject });
  showPage();
  await userEvent.click(await screen.findByText("second"));
  await shows("second");
  // The messages have been listed by now, and their files are looked for in "cur".
  const inbox = path.join(imap.maildir, "cur");
  const isFirst = (name: string) => readFileSync(path.join(inbox, name), "utf8").includes("Subject: first");
  // With the first file gone, renumbering gives the remaining messages other numbers than the page
  // remembers.
  rmSync(path.join(inbox, readdirSync(inbox).find(isFirst) ?? ""));
  imap.renumber();
  await userEvent.click(screen.getByRole("button", { name: "Refresh" }));
  await waitFor(() => expect(subjects()).toEqual(["third", "second"]));
  // The open message still carries its old number. Starring is refused with a request to open it
  // again, and archiving must leave both rows in place too.
  await press("s");
  expect((await screen.findByRole("status")).textContent).toContain("open the message again");
  await press("e");
  await waitFor(() => expect(subjects()).toEqual(["third", "second"]));
  // The subject may also stand in the reader, so the search is narrowed to the row. Clicking it
  // opens the message under its new number.
  await userEvent.click(screen.getByText("second", { selector: ".mail-row-subject" }));
  await waitFor(() =>
    expect(document.querySelector(".mail-row[aria-current]")?.textContent).toContain("second"),
  );
  // Now the key archives the right message: "second" goes and "third" opens, then nothing is left.
  for (const left of ["third", undefined]) {
    await press("e");
    await shows(left);
  }
});

it("shows the mail of one account while another is awaited, and fails", async () => {
  // The account stays connected for the rest of the file, and a later test would see each mail
  // twice.
  await connect("second@example.com");
  await deliver(imap.maildir, { from: "ann@example.com", subject: "still here", text: "" });
  const { list } = mail;
  const [, second] = await mail.accounts();
  // Settled by hand below, which holds the page in the state where one account has answered and
  // the other hasn't.
  const answer = Promise.withResolvers();
  vi.stubGlobal("tarnwick", {
    mail: {
      ...mail,
      list: (request: { account: string }) =>
        request.account === second?.id ? answer.promise : list(request),
    },
  });
  showPage();
  await waitFor(() => expect(subjects()).toEqual(["still here"]));
  // Stands beside the listed mail, as more may still come from the second account.
  screen.getByText("Loading…");
  answer.reject(new Error("No answer."));
  await waitFor(() => expect(screen.queryByText("Loading…")).toBeNull());
  // The address in front tells which of the accounts has failed.
  expect(screen.getByRole("alert").textContent).toBe("second@example.com: No answer.");
});
