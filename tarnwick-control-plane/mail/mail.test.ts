/*
 * Runs createMail against a real SMTP and a real IMAP server on this computer, started once and
 * shared by the tests. Outgoing mail is checked by what the SMTP server recorded; incoming mail is
 * put into the IMAP server's maildir and read through begin and pause. The servers keep what
 * earlier tests left, so assertions look at the latest message or compare counts.
 */
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { simpleParser } from "mailparser";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { deliver } from "../../system/testing/deliverMail.ts";
import {
  createCertificate,
  type ImapServer,
  PASSWORD,
  startImapServer,
  startSmtpServer,
} from "../../system/testing/mailServers.ts";
import { makeSettings } from "../settings.ts";
import { openDatabase } from "../shared/database.ts";
import { type IncomingMail, mailMigrations } from "./incoming.ts";
import { createMail } from "./mail.ts";

let folder: string;
let imap: ImapServer;
let smtp: Awaited<ReturnType<typeof startSmtpServer>>;
beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), "cloud-mail-"));
  const certificate = createCertificate(folder);
  smtp = await startSmtpServer(certificate);
  imap = await startImapServer(folder, certificate);
});
afterAll(async () => {
  // The question marks matter when beforeAll failed halfway: a server that never started is still
  // undefined here.
  await Promise.all([imap?.stop(), smtp?.stop()]);
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Call it only inside a test, as the ports exist once beforeAll is done. The changes are spread
 * last and replace whole fields: a new smtp object must bring its own host and port.
 */
function openMail(changes: object = {}) {
  const account = {
    address: "desk@example.com",
    name: "Größe & Co",
    user: "tester",
    password: PASSWORD,
    smtp: { host: "localhost", port: smtp.port },
    imap: { host: "localhost", port: imap.port },
    ...changes,
  };
  const db = openDatabase(null, [mailMigrations]);
  const address = () => "http://here";
  return { db, mail: createMail({ db, settings: makeSettings({ mail: account }), address }, () => {}) };
}

test("a message reaches everybody it is for, as an automatic one", async () => {
  const { mail } = openMail();
  expect(mail.ready).toBe(true);
  const attachments = [{ name: "Plan.txt", contentType: "text/plain", content: Buffer.from("plan") }];
  const to = ["ann@example.com", "bo@example.com"];
  const id = await mail.send({ to, subject: "Über uns", text: "Hi", inReplyTo: "<1@x>", attachments });
  const sent = smtp.received.at(-1);
  expect(sent).toMatchObject({ from: "desk@example.com", to });
  const { subject, messageId, inReplyTo, headers, attachments: files } = await simpleParser(sent?.raw ?? "");
  expect([subject, messageId, inReplyTo]).toEqual(["Über uns", id, "<1@x>"]);
  expect(headers.get("auto-submitted")).toBe("auto-generated");
  expect(files[0]).toMatchObject({ filename: "Plan.txt", content: Buffer.from("plan") });
});

// Three refusals at three stages: without an account, by the mail server, and by the address check
// before any connection is made.
test("what wasn't sent never looks sent", async () => {
  const draft = { to: "ann@example.com", subject: "Hi", text: "Hi" };
  const before = smtp.received.length;
  const none = createMail(
    { db: openDatabase(null, []), settings: makeSettings(), address: () => "http://here" },
    () => {},
  );
  expect(none.ready).toBe(false);
  await expect(none.send(draft)).rejects.toMatchObject({
    status: 503,
    message: expect.stringContaining("http://here/docs/team#mail"),
  });
  // PassingFailure and a plain failure both carry 502 here, so this doesn't tell them apart.
  await expect(openMail({ password: "x" }).mail.send(draft)).rejects.toMatchObject({
    status: 502,
    message: expect.stringContaining("localhost"),
  });
  // One bad address stops the message for everybody, since all recipients are checked before the
  // transport is created.
  await expect(openMail().mail.send({ ...draft, to: ["ann@example.com", "bob"] })).rejects.toMatchObject({
    status: 422,
    message: expect.stringContaining("“bob” isn't an email address"),
  });
  expect(smtp.received).toHaveLength(before);
});

test("new mail goes to the module that wants it, once, and a failure doesn't lose it", async () => {
  const log = vi.spyOn(console, "error").mockReturnValue();
  const { mail, db } = openMail();
  // The pause comes first: it stops the timer that would look again every 30 seconds, and a late
  // error still meets the silenced log.
  onTestFinished(async () => {
    await mail.pause();
    log.mockRestore();
  });
  const offered: string[] = [];
  const taken: IncomingMail[] = [];
  let isBroken = false;
  // It throws before it notes the subject, so a failed try leaves no trace in the list.
  mail.onIncoming(({ subject }) => {
    if (isBroken) throw new Error("The disk is full.");
    offered.push(subject);
    return false;
  });
  mail.onIncoming((message) => taken.push(message) > 0);
  /** As a restart of the control plane: it looks at once. */
  const look = async () => {
    // Waits for the running look to end; otherwise two could read the same mailbox side by side.
    await mail.pause();
    mail.begin();
  };
  const subjects = () => taken.map(({ subject }) => subject);

  // Older than the two minutes that count as just now. If the two mails are numbered 1 and 2, only
  // 2 is recent, so reading starts after min(2, 2 - 1) = 1 and "old" is left alone.
  const hourAgo = new Date(Date.now() - 3_600_000);
  await deliver(imap.maildir, { from: "ann@example.com", subject: "old", text: "" }, hourAgo);
  await deliver(imap.maildir, { from: "ann@example.com", subject: "tried at once", text: "" });
  await look();
  // Once the row exists, the next look continues from the stored number instead of judging by age
  // again.
  await vi.waitFor(() => expect(db.get("SELECT 1 FROM mailboxes")).toBeDefined());
  await deliver(imap.maildir, {
    from: "Ann <Ann@Example.com>",
    subject: "Hilfe für Jörg",
    text: "Es brennt",
  });
  await deliver(imap.maildir, {
    from: "bo@example.com",
    subject: "Away",
    text: "",
    references: ["<1@x>", "<2@x>"],
    headers: { "auto-submitted": "auto-replied", "authentication-results": "mx.example.com; dmarc=fail" },
  });
  await look();
  await vi.waitFor(() => expect(subjects()).toEqual(["tried at once", "Hilfe für Jörg", "Away"]));
  expect(taken.slice(1)).toMatchObject([
    {
      from: { name: "Ann", address: "ann@example.com" },
      text: "Es brennt\n",
      isAutomatic: false,
      isForged: false,
    },
    { references: ["<1@x>", "<2@x>"], isAutomatic: true, isForged: true },
  ]);

  // The error leaves readNewMail before the number is remembered, so the mail stays due. This is
  // the first of three tries.
  isBroken = true;
  await deliver(imap.maildir, { from: "ann@example.com", subject: "later", text: "" });
  await look();
  await vi.waitFor(() => expect(log).toHaveBeenCalled());
  isBroken = false;
  await look();
  await vi.waitFor(() => expect(subjects()).toEqual(["tried at once", "Hilfe für Jörg", "Away", "later"]));
  // The first module saw each subject exactly once, in the same order.
  expect(offered).toEqual(subjects());
  // In a maildir, the letters after ":2," are flags, and S means seen. It is set after the module
  // has answered, hence the wait.
  await vi.waitFor(() =>
    expect(readdirSync(path.join(imap.maildir, "cur")).filter((name) => /:2,.*S/.test(name))).toHaveLength(4),
  );
});
