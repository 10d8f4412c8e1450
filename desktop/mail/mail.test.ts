/*
 * Drives the mail module from end to end against an IMAP and an SMTP server started for this run.
 * Both servers and one mailbox serve the whole file, filled with 500 messages beforehand; tests
 * deliver more, so they look at the newest message or search by subject. Accounts are kept apart
 * instead: openMail takes a fresh user folder unless it is given one, and connected adds an
 * account to it. Some tests use a bare IMAP client where the order of requests on one connection
 * matters. A few depend on running in the written order, because sent mails stay in the mailbox.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setImmediate } from "node:timers/promises";
import tls from "node:tls";
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from "vitest";
import type { MailAccount } from "../../src/lib/bridgeTypes.ts";
import { toAddress } from "../../system/mail/addresses.ts";
import { imapClient } from "../../system/mail/servers.ts";
import { createClosedKeychain, createFakeKeychain } from "../../system/testing/fakeKeychain.ts";
import {
  createCertificate,
  type ImapServer,
  OUTSIDE_HOST,
  PASSWORD,
  startImapServer,
  startSmtpServer,
} from "../../system/testing/mailServers.ts";
import { tempFolder } from "../../system/testing/tempFolder.ts";
import { withBox } from "./folders.ts";
import { createMail } from "./mail.ts";
import { listMessages, type MessageRef, readMessage, setFlags } from "./messages.ts";
import { fileOne } from "./unfiled.ts";

let folder: string;
let imap: ImapServer;
let smtp: Awaited<ReturnType<typeof startSmtpServer>>;
/**
 * The authorities are a setting of the whole process, so afterAll needs the former list to put it
 * back.
 */
const trusted = tls.getCACertificates();

beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), "tarnwick-mail-"));
  const certificate = createCertificate(folder);
  // Lets connections to the servers under OUTSIDE_HOST verify their certificate; it has to happen
  // before the first of them is opened.
  tls.setDefaultCACertificates([...trusted, certificate.cert]);
  smtp = await startSmtpServer(certificate);
  imap = await startImapServer(folder, certificate);
  // More than the longest list of 200, so that a limit shows, with a number in subject and body to
  // search for.
  for (let number = 1; number <= 500; number++) deliver(`Nummer ${number}`, `Grüße ${number}`);
});

afterAll(async () => {
  // Either server may be undefined here if beforeAll failed early, and the clean-up must still go
  // on.
  await Promise.all([imap?.stop(), smtp?.stop()]);
  tls.setDefaultCACertificates(trusted);
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Runs on through the whole file and gives a message both its file name and its Message-ID, so
 * right after a delivery it identifies the newest message.
 */
let delivered = 0;
/**
 * Headers may hold only ASCII, so other letters travel as an encoded word of UTF-8 in Base64.
 */
const encoded = (text: string) => `=?utf-8?B?${Buffer.from(text).toString("base64")}?=`;

/** Puts a message into the inbox as the mail system would; names sort in the order of delivery. */
function deliver(subject: string, body: string, headers: string[] = []): void {
  // Padding keeps the order of names that of numbers: 000009 comes before 000010, where plain 9
  // would come after 10.
  const name = `${String(++delivered).padStart(6, "0")}.test`;
  const message = [
    `From: ${encoded("Jürgen Öztürk")} <Juergen@Example.com>`,
    "To: tester@example.com",
    `Subject: ${encoded(subject)}`,
    `Message-ID: <${delivered}@example.com>`,
    "Date: Mon, 01 Jan 2024 10:00:00 +0100",
    "MIME-Version: 1.0",
    ...(headers.length ? headers : ["Content-Type: text/plain; charset=utf-8"]),
    "",
    body,
  ];
  // A Maildir takes fresh mail in its "new" folder, where the running server finds it without
  // being told. Header lines given by a test replace the plain content type, so they must bring
  // their own.
  writeFileSync(path.join(imap.maildir, "new", name), message.join("\r\n"));
}

/**
 * A function because the ports are known only after the servers have started. Changes replace
 * whole fields: a test that gives imap must give its host and port too.
 */
const account = (changes: object = {}) => ({
  email: "tester@example.com",
  password: PASSWORD,
  name: "Tester Größe",
  user: "tester",
  imap: { host: OUTSIDE_HOST, port: imap.port, secure: false },
  smtp: { host: OUTSIDE_HOST, port: smtp.port, secure: false },
  ...changes,
});

/**
 * Calling it twice with the same folder and keychain stands for an application that was started
 * again: the files are the same, but nothing in memory is. Closing at the end of the test ends the
 * connections it left open.
 */
function openMail(userData = tempFolder(), keychain = createFakeKeychain()) {
  const mail = createMail(userData, keychain);
  onTestFinished(mail.close);
  return { mail, file: path.join(userData, "mail-accounts.json") };
}

async function connected() {
  const { mail } = openMail();
  const { id } = await mail.add(account());
  const inbox = async (options: object = {}) =>
    (await mail.list({ account: id, box: "inbox", ...options })).messages;
  // The uid of the message delivered last, or 0 for an empty box.
  return { mail, id, inbox, newest: async () => (await inbox({ limit: 1 }))[0]?.uid ?? 0 };
}

describe("connecting an account", () => {
  it("keeps it once, however it is typed, with its password encrypted", async () => {
    const { mail, file } = openMail();
    const twice = [account({ email: " Tester@Example.com " }), account()];
    // Both calls can pass the first check before either has stored its account, so the one inside
    // the update has to refuse the second. Which of them wins is open, hence the sorted results.
    const results = await Promise.allSettled(twice.map(mail.add));
    expect(results.map(({ status }) => status).sort()).toEqual(["fulfilled", "rejected"]);
    await expect(mail.add(account())).rejects.toThrow("That address is already connected.");

    const [stored, ...others] = await mail.accounts();
    expect(others).toEqual([]);
    // The undefined password overrides the one from account(), and toEqual treats it like a
    // missing field. So this also fails if the password is given out.
    expect(stored).toEqual({ ...account(), id: expect.any(String), password: undefined });
    expect(readFileSync(file, "utf8")).not.toContain(PASSWORD);
    // The mask leaves the permission bits and drops those for the type of file.
    expect(statSync(file).mode & 0o777).toBe(0o600);
  });

  // The changes are functions because this table is built before beforeAll runs, when imap and
  // smtp are still undefined. The messages are matched closely, as they have to tell which of the
  // two servers is meant and what to do about it.
  it.each<[string, () => object, RegExp]>([
    ["no address", () => ({ email: "a@b" }), /^Enter an email address\.$/],
    ["no password", () => ({ password: "" }), /^Enter the password or app password\.$/],
    ["a bad host", () => ({ imap: { host: "a b", port: 1 } }), /^Enter the incoming \(IMAP\) server name\.$/],
    ["a bad port", () => ({ smtp: { host: "a", port: 70_000 } }), /^Enter the outgoing \(SMTP\) port\.$/],
    [
      "a wrong password",
      () => ({ password: "x" }),
      /^Couldn't sign in to 127\.0\.0\.2: Authentication failed\.$/,
    ],
    [
      "encryption where a port begins without",
      () => ({ imap: { host: OUTSIDE_HOST, port: imap.port, secure: true } }),
      /^Couldn't sign in to 127\.0\.0\.2: this port begins without encryption\. Untick TLS/,
    ],
    [
      "the same of the outgoing server",
      () => ({ smtp: { host: OUTSIDE_HOST, port: smtp.port, secure: true } }),
      /to send: this port begins without encryption\. Untick TLS/,
    ],
    [
      "a mail server without encryption",
      () => ({ imap: { host: OUTSIDE_HOST, port: imap.plainPort } }),
      /^Couldn't sign in to 127\.0\.0\.2: .*STARTTLS/,
    ],
    [
      "an unreachable outgoing server",
      () => ({ smtp: { host: OUTSIDE_HOST, port: 1 } }),
      /^Signed in, but couldn't reach 127\.0\.0\.2 to send: ./,
    ],
  ])("refuses %s", async (_name, changes, message) => {
    const { mail } = openMail();
    await expect(mail.add(account(changes()))).rejects.toThrow(message);
    // A refusal at whatever step must leave no half-connected account behind.
    expect(await mail.accounts()).toEqual([]);
  });

  // The same unencrypted port is refused under OUTSIDE_HOST in the table above; here the host name
  // localhost makes the difference.
  it("allows a server on this machine without encryption, or with a certificate nobody knows", async () => {
    const { mail } = openMail();
    const local = (port: number) => ({ host: "localhost", port, secure: false });
    await mail.add(account({ imap: local(imap.plainPort), smtp: local(smtp.port) }));
    await mail.add(account({ email: "b@example.com", imap: local(imap.port), smtp: local(smtp.port) }));
    expect(await mail.accounts()).toHaveLength(2);
  });

  it("takes a new password once the servers do", async () => {
    const keychain = createFakeKeychain();
    const { mail, file } = openMail(undefined, keychain);
    const { id } = await mail.add(account());
    const [stored] = JSON.parse(readFileSync(file, "utf8"));
    // Plays a password that was changed at the provider: the stored secret decrypts without
    // trouble, but the servers no longer accept what comes out.
    const secret = Buffer.from(await keychain.encrypt("former")).toString("base64");
    writeFileSync(file, JSON.stringify([{ ...stored, secret }]));
    const inbox = () => mail.list({ account: id, box: "inbox", limit: 1 });
    const send = () => mail.send({ account: id, to: "ann@example.com" });
    // Reading and sending sign in to different servers, and both have to point to the lock.
    for (const request of [inbox, send])
      await expect(request()).rejects.toThrow(
        /^\S+ refused the sign-in \(.+\)\. If your password has changed, /,
      );
    await expect(mail.renewPassword({ account: id, password: "x" })).rejects.toThrow("Couldn't sign in");
    // The same account goes on working under its id, so nothing has to be connected anew.
    await mail.renewPassword({ account: id, password: PASSWORD });
    expect((await inbox()).messages).toHaveLength(1);
  });

  it("needs a keychain", async () => {
    const { mail } = openMail(undefined, createClosedKeychain());
    await expect(mail.add(account())).rejects.toThrow("This computer has no secure keychain");
  });
});

describe("listing", () => {
  it("gives the newest messages, as many as asked for", async () => {
    const { inbox } = await connected();
    const listed = await inbox();
    expect(listed).toHaveLength(50);
    // Lists run from old to new, so the last entry is the newest message. The address comes in
    // lower case, and 10:00 at +0100 has become 09:00 in UTC.
    expect(listed.at(-1)).toMatchObject({
      box: "inbox",
      messageId: `<${delivered}@example.com>`,
      from: { name: "Jürgen Öztürk", address: "juergen@example.com" },
      to: [{ name: "", address: "tester@example.com" }],
      date: "2024-01-01T09:00:00.000Z",
      flagged: false,
    });
    // Pairs of the limit asked for and the number of messages given. Zero and text fall back to
    // 50, 1000 is held down to 200, and -5 is raised to 1.
    const counts = [
      [0, 50],
      ["many", 50],
      [1000, 200],
      [-5, 1],
    ];
    for (const [limit, count] of counts) expect(await inbox({ limit })).toHaveLength(Number(count));
  });

  it("searches beyond ASCII and keeps the newest of many hits", async () => {
    const { inbox } = await connected();
    // The sender of every message so far matches, so the hits must be cut to the same newest 50 as
    // a plain list. The blanks around the word must not count.
    const hits = await inbox({ query: " Öztürk " });
    expect(hits.map(({ uid }) => uid)).toEqual((await inbox()).map(({ uid }) => uid));
    // The words stand in the body. With numbers up to 500, no other body contains "Grüße 123".
    expect((await inbox({ query: "Grüße 123" })).map(({ subject }) => subject)).toEqual(["Nummer 123"]);
    expect(await inbox({ query: "nirgends" })).toEqual([]);
  });

  // Both requests use one client and one folder. If the search held the folder until it was
  // through, the flag would have to wait and the order at the end would be reversed.
  it("lets other requests pass while it searches", async () => {
    const client = imapClient({ account: account(), password: PASSWORD });
    await client.connect();
    onTestFinished(() => client.logout());
    const inbox = { account: "", box: "inbox" } as const;
    const [newest] = await listMessages(client, inbox, { limit: 1, query: "" });
    const done: string[] = [];
    const searching = listMessages(client, inbox, { limit: 1, query: "nirgends" });
    const searched = searching.then(() => done.push("searched"));
    // Gives the search its start before the flag is asked for; otherwise the order would prove
    // nothing.
    await setImmediate();
    await setFlags(client, newest as MessageRef, { seen: true, flagged: undefined });
    done.push("marked");
    await searched;
    expect(done).toEqual(["marked", "searched"]);
  });

  // The folder created here is called Sent but lies below Customers and Acme, so it must not pass
  // for the account's own. This holds only while no earlier test has filed a sent mail, since
  // filing creates the real folder in the shared mailbox.
  it("sees mail that came while the folder stayed open, and nothing in a folder that isn't there", async () => {
    const client = imapClient({ account: account(), password: PASSWORD });
    await client.connect();
    // A customer's, not the account's own.
    await client.mailboxCreate(["Customers", "Acme", "Sent"]);
    await client.logout();
    const { mail, id, inbox } = await connected();
    // Selects the inbox on the pooled connection, so that the deliveries below reach a folder that
    // is already open.
    await inbox({ limit: 1 });
    deliver("Soeben", "da");
    expect((await inbox({ limit: 1 }))[0]?.subject).toBe("Soeben");
    deliver("Eben gerade", "da");
    expect(await inbox({ query: "Eben gerade" })).toHaveLength(1);
    // Listing a folder that is missing gives an empty list, while reading from it is an error.
    expect((await mail.list({ account: id, box: "sent" })).messages).toEqual([]);
    await expect(mail.read({ account: id, box: "sent", uid: 1 })).rejects.toThrow(
      "This account has no sent folder.",
    );
  });
});

describe("a message", () => {
  it("is read whole and marked as seen", async () => {
    const { mail, id, newest, inbox } = await connected();
    const parts = [
      "--b\r\nContent-Type: text/plain; charset=iso-8859-1\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\nSch=F6n",
      `--b\r\nContent-Type: text/html\r\n\r\n<p>${"x".repeat(3_000_000)}</p>`,
      "--b\r\nContent-Type: application/pdf\r\nContent-Disposition: attachment\r\n\r\nPDF",
      "--b--",
    ];
    // The copy line hides two of its three addresses in a named group, and the failed DMARC result
    // is what makes the message count as forged.
    deliver("Anhang", parts.join("\r\n"), [
      'Content-Type: multipart/mixed; boundary="b"',
      "In-Reply-To: <1@example.com>",
      "References: <1@example.com>",
      "Cc: Team: a@example.com, B <B@example.com>;, c@example.com",
      "Authentication-Results: mx.example.com; dmarc=fail header.from=example.com",
    ]);
    const uid = await newest();
    const message = await mail.read({ account: id, box: "inbox", uid });
    expect(message).toMatchObject({
      subject: "Anhang",
      inReplyTo: "<1@example.com>",
      references: ["<1@example.com>"],
      isForged: true,
      attachments: [{ filename: "attachment", size: 3, contentType: "application/pdf" }],
    });
    expect(message.cc.map(({ address }) => address)).toEqual([
      "a@example.com",
      "b@example.com",
      "c@example.com",
    ]);
    expect(message.text).toContain("Schön");
    expect(message.html).toHaveLength(2_000_000);
    // Reading alone has set the mark; no request for flags was made.
    expect((await inbox({ limit: 1 }))[0]?.seen).toBe(true);
  });

  it.each([
    ["Jürg <jo@example.com>", "Jürg", "Grüße"],
    // Servers list it as the chief's.
    ["ceo@example.com <jo@example.com>", "", "Salary"],
  ])("of %s has its true sender and subject", async (from, name, subject) => {
    const { mail, inbox } = await connected();
    deliver("Scan", "");
    const file = path.join(imap.maildir, "new", `${String(delivered).padStart(6, "0")}.test`);
    // Replaces the delivered message by one whose headers hold bare ISO-8859-1 bytes, with nothing
    // to say which charset they are. List and message must still come to the same name and
    // subject.
    writeFileSync(file, `From: ${from}\r\nSubject: ${subject}\r\n\r\n`, "latin1");
    const [summary] = await inbox({ limit: 1 });
    const names = { subject, from: { name, address: "jo@example.com" } };
    // An entry of a list can be handed to read as it is, since it carries the account, box and
    // uid.
    expect([summary, await mail.read(summary)]).toMatchObject([names, names]);
  });

  it("is flagged, archived in the server's own archive folder, and then gone", async () => {
    const { mail, id, newest, inbox } = await connected();
    deliver("Ablage", "x");
    const ref = { account: id, box: "inbox", uid: await newest() };
    await mail.flags({ ...ref, seen: true, flagged: true });
    expect((await inbox({ limit: 1 }))[0]).toMatchObject({ seen: true, flagged: true });
    // Without a value for flagged, that mark has to stay as it was.
    await mail.flags({ ...ref, seen: false });
    expect((await inbox({ limit: 1 }))[0]).toMatchObject({ seen: false, flagged: true });

    // The flag must travel with the message into the archive.
    await mail.archive(ref);
    const [archived] = (await mail.list({ account: id, box: "archive", query: "Ablage" })).messages;
    expect(archived).toMatchObject({ box: "archive", subject: "Ablage", flagged: true });
    // The uid belonged to the inbox, and no message there answers to it after the move. Each of
    // these requests has to say so instead of reporting success.
    const requests = [mail.read, mail.archive, mail.flags];
    for (const request of requests) await expect(request(ref)).rejects.toThrow("That message is gone.");
  });

  it("holds up nothing else while it loads, however large", async () => {
    const { mail, inbox } = await connected();
    // Exactly 16 MiB in the file: its content is ASCII, so the number of characters that padEnd
    // fills up to is the number of bytes.
    const length = 16 * 1024 * 1024;
    deliver("Lang", "");
    const file = path.join(imap.maildir, "new", `${String(delivered).padStart(6, "0")}.test`);
    // Its end is that of a piece as well.
    writeFileSync(file, readFileSync(file, "latin1").padEnd(length, "x"));
    const [summary] = await inbox({ limit: 1 });
    // Not awaited, so that the lists below compete with it for the one connection.
    const reading = mail.read(summary);
    // Either may get the first turn; then it is the message that loads.
    await inbox({ limit: 1 });
    // Still unseen, which shows that this list was answered before reading had come to its end.
    expect(await inbox({ limit: 1 })).toMatchObject([{ subject: "Lang", seen: false }]);
    const { text, isCut } = await reading;
    // The closing note is counted in the 500,000 characters, so the text itself is shorter by its
    // length.
    expect([text.length, isCut]).toEqual([500_000, true]);
    expect(text.endsWith("[The rest of this message is missing here: it is too long.]")).toBe(true);
    expect(await inbox({ limit: 1 })).toMatchObject([{ subject: "Lang", seen: true }]);
  });

  // The message is far smaller than the one above, about 400 KB, and must still leave room for
  // others while it loads.
  it("lets others pass on a slow line, where a photo takes long as well", async () => {
    deliver("Foto", "x".repeat(400_000));
    const client = imapClient({ account: account(), password: PASSWORD });
    await client.connect();
    onTestFinished(() => client.logout());
    const newest = () => listMessages(client, { account: "", box: "inbox" }, { limit: 1, query: "" });
    const [photo] = await newest();
    const reading = readMessage(client, photo as MessageRef);
    // Lets the reading begin first. A list that overtook it before the start would find the
    // message unseen in any case.
    await setImmediate();
    expect(await newest()).toMatchObject([{ subject: "Foto", seen: false }]);
    await reading;
    expect(await newest()).toMatchObject([{ subject: "Foto", seen: true }]);
  });

  it("isn't opened when it is too large", async () => {
    const { mail, id, newest } = await connected();
    // A body of 51 MiB, which is past what may be opened.
    deliver("Riesig", "x".repeat(51 * 1024 * 1024));
    const uid = await newest();
    await expect(mail.read({ account: id, box: "inbox", uid })).rejects.toThrow("too large to open here");
  });
});

// Runs before the other tests that file a sent mail, as readSentCopy takes the first file it finds
// in the folder.
it("sends a mail and files exactly what was sent", async () => {
  const { mail, id } = await connected();
  // The text is chosen for lines that get changed on the way: a lone dot ends a message in SMTP,
  // and "From " at the start of a line is quoted by some mail stores. Both must arrive as written.
  const draft = {
    account: id,
    to: "Zoë <zoe@example.com>, b@example.com",
    cc: "c@example.com",
    subject: "Grüße",
    text: "Erste Zeile\n.\nFrom hier\nÖl",
    inReplyTo: "<1@example.com>",
    references: ["<0@example.com>", "<1@example.com>"],
  };
  await mail.send(draft);
  const sent = smtp.received.at(-1);
  // The envelope names the receivers of To and Cc alike, without their display names.
  expect(sent).toMatchObject({
    from: "tester@example.com",
    to: ["zoe@example.com", "b@example.com", "c@example.com"],
  });

  const [copy] = (await mail.list({ account: id, box: "sent" })).messages;
  expect(copy?.seen).toBe(true);
  const message = await mail.read({ account: id, box: "sent", uid: copy?.uid });
  expect(message).toMatchObject({
    subject: "Grüße",
    from: { name: "Tester Größe", address: "tester@example.com" },
    inReplyTo: draft.inReplyTo,
    references: draft.references,
    html: "",
  });
  expect(message.text.trim()).toBe(draft.text);
  // Compares bytes, so the copy can't be built a second time with another date or boundary.
  expect(readSentCopy()).toEqual(sent?.raw);
  await expect(mail.send({ ...draft, to: " " })).rejects.toThrow("Add at least one recipient.");
});

it("says who didn't get a mail that is out, and files its copy later when the server is away", async () => {
  const { mail, id } = await connected();
  const draft = {
    account: id,
    to: "good@example.com, gone@example.com",
    subject: "Offer",
    text: "The price",
  };
  // One entry for each recipient in turn: the first is accepted, the second refused with 550. The
  // mail is out all the same, so send resolves and names the one who was left out.
  smtp.refusals.push(0, 550);
  expect(await mail.send({ ...draft, id: "refused" })).toMatchObject({
    refused: [{ address: "gone@example.com", reason: expect.stringContaining("550") }],
  });
  // Strikes after the SMTP server has taken the mail, while its copy is being filed. That must not
  // look like a failed sending, or the mail would be sent twice.
  imap.breakNextAnswer();
  expect(await mail.send({ ...draft, id: "unfiled" })).toEqual({ ok: true, isUnfiled: true });
  // Listing the sent folder is the occasion on which a waiting copy gets filed.
  await mail.list({ account: id, box: "sent" });
  const found = async () =>
    (await mail.list({ account: id, box: "sent" })).messages.map(({ messageId }) => messageId);
  // The Message-ID is made of the id of the draft and the sender's domain. Each must be found
  // exactly once: neither missing nor filed again by the later lists.
  for (const name of ["<refused@example.com>", "<unfiled@example.com>"])
    expect((await found()).filter((one) => one === name)).toHaveLength(1);
});

it("files the copy of every mail sent while the server is frozen, even when the application ends meanwhile", async () => {
  const userData = tempFolder();
  const keychain = createFakeKeychain();
  const { mail } = openMail(userData, keychain);
  const { id } = await mail.add(account());
  const names = ["frozen-1", "frozen-2", "frozen-3"];
  // Leaves an open connection in the pool, so the freeze hits one that has already signed in.
  await mail.list({ account: id, box: "inbox", limit: 1 });
  const thaw = imap.freeze();
  const sendings = names.map((name) =>
    mail.send({ id: name, account: id, to: "ann@example.com", subject: name, text: "" }),
  );
  // Counts the copies that wait on the disk, one .eml file for each mail.
  const kept = () =>
    readdirSync(userData, { recursive: true }).filter((name) => String(name).endsWith(".eml")).length;
  // All three must be on the disk while the server is still frozen; a copy held only in memory
  // would be lost if the application ended now.
  await expect.poll(kept).toBe(3);
  thaw();
  expect(await Promise.all(sendings)).toEqual(names.map(() => ({ ok: true, isUnfiled: true })));

  // A second instance on the same folder knows of the mails only through those files.
  const restarted = openMail(userData, keychain).mail;
  const subjects = (await restarted.list({ account: id, box: "sent" })).messages.map(
    ({ subject }) => subject,
  );
  expect(subjects.filter((subject) => names.includes(subject)).sort()).toEqual(names);
  // A filed copy has to leave the disk, or the next list would take it up again.
  expect(kept()).toBe(0);
});

// The account gets a new random id when it is added again, so a waiting copy can't be tied to the
// former one.
it("keeps the copies that wait while the account is connected anew", async () => {
  const { mail } = openMail();
  const first = await mail.add(account());
  imap.breakNextAnswer();
  const draft = { account: first.id, to: "ann@example.com", subject: "Kept", text: "" };
  expect(await mail.send(draft)).toMatchObject({ isUnfiled: true });
  await mail.remove(first.id);
  const { id } = await mail.add(account());
  const { messages: sent } = await mail.list({ account: id, box: "sent" });
  expect(sent.filter(({ subject }) => subject === "Kept")).toHaveLength(1);
});

// Filing twice must leave one copy, which requires finding the first by its Message-ID. That line
// is hard to come by here: it follows a header of some 19,000 characters, and its value stands on
// a folded line of its own.
it("files a mail to hundreds of people once", async () => {
  const client = imapClient({ account: account(), password: PASSWORD });
  await client.connect();
  onTestFinished(() => client.logout());
  // 19 characters for each of the 1000 addresses, the line break and the blank that continues the
  // header included.
  const to = "ann@example.com,\r\n ".repeat(1000);
  const mail = Buffer.from(`To: ${to}bo@example.com\r\nMessage-ID:\r\n <many@example.com>\r\n\r\nHi`);
  await fileOne(client, mail);
  await fileOne(client, mail);
  const find = () => client.search({ header: { "message-id": "many@example.com" } }, { uid: true });
  expect(await withBox(client, "sent", find)).toHaveLength(1);
});

// The two entries serve the two sendings in turn. After the first there is no verdict on a mail
// that was handed over, so the message must warn of sending it again; the second is a clear
// refusal, and its code is passed on.
it("says when a mail may be out although nobody confirmed it", async () => {
  const { mail, id } = await connected();
  const send = () => mail.send({ account: id, to: "ann@example.com", subject: "Offer", text: "" });
  smtp.lateRefusals.push(0, 554);
  await expect(send()).rejects.toThrow("it may be out already");
  await expect(send()).rejects.toThrow("554");
});

it("says that a mail wasn't sent when nobody can be reached", async () => {
  const { mail } = openMail();
  // A server of its own, because stopping the shared one would break the later tests. It has to
  // run until the account is added, since adding signs in; localhost spares its unknown
  // certificate the check.
  const away = await startSmtpServer(createCertificate(tempFolder()));
  const { id } = await mail.add(account({ smtp: { host: "localhost", port: away.port, secure: false } }));
  await away.stop();
  const sending = mail.send({ account: id, to: "ann@example.com", subject: "Offer", text: "" });
  await expect(sending).rejects.toThrow("localhost can't be reached, so the mail hasn't been sent");
});

it("a photo in a mail cuts neither the text behind it nor an answer", async () => {
  const { mail, id, newest } = await connected();
  // 2,500,000 bytes make 3,333,336 characters of Base64, well past the two million that HTML is
  // cut to. Put into the page before the cut, the picture would push out the price. The lines are
  // broken after 76 characters, as mail demands.
  const photo = Buffer.alloc(2_500_000, 7).toString("base64").replace(/.{76}/g, "$&\r\n");
  const parts = [
    '--b\r\nContent-Type: text/html\r\n\r\n<p>Before</p><img src="cid:photo@x"><p>The price is 5</p>',
    `--b\r\nContent-Type: image/png\r\nContent-ID: <photo@x>\r\nContent-Transfer-Encoding: base64\r\n\r\n${photo}`,
    "--b--",
  ];
  deliver("Photo", parts.join("\r\n"), ['Content-Type: multipart/related; boundary="b"']);
  const message = await mail.read({ account: id, box: "inbox", uid: await newest() });
  expect(message.html.endsWith("<p>The price is 5</p>")).toBe(true);
  // The picture comes beside the HTML as a data address.
  expect(message.pictures).toEqual([expect.stringMatching(/^data:image\/png;base64,/)]);
  // Not cut at all: a large picture doesn't count as missing text.
  expect([message.isCut, message.text.replace(/\s+/g, " ").trim()]).toEqual([
    undefined,
    "Before The price is 5",
  ]);
});

// A uid means something only together with the numbering of its folder, which a server may start
// anew. The number would then belong to another message, and archiving would move the wrong one.
it("a number of another numbering touches no message", async () => {
  const { mail, inbox } = await connected();
  const [summary] = await inbox({ limit: 1 });
  // With the numbering it was listed under, the same entry is accepted.
  await mail.flags({ ...summary, seen: true });
  await expect(mail.archive({ ...summary, validity: "1" })).rejects.toThrow("numbered this folder anew");
});

// Addresses are checked as a whole before the SMTP server hears of the mail, those in the copy
// line included. Two addresses without a comma are refused with a hint instead of being read as
// one.
it("sends to all or, when one is no address, to nobody", async () => {
  const { mail, id } = await connected();
  const before = smtp.received.length;
  const send = (to: string, cc = "") => mail.send({ account: id, to, cc, subject: "Plan", text: "" });
  await expect(send("ann@example.com, bob")).rejects.toThrow("“bob” isn't an email address");
  for (const joined of [
    "ann@example.com bo@example.com",
    "Ann <ann@example.com> Bo <bo@example.com>",
    "<ann@example.com><bo@example.com>",
  ]) {
    await expect(send("cy@example.com", joined)).rejects.toThrow(
      "Put a comma between “ann@example.com” and “bo@example.com”",
    );
  }
  // Not even the valid recipients beside a bad one got anything.
  expect(smtp.received).toHaveLength(before);
});

// Within one run the id of a draft keeps it from going out again, whether the requests overlap or
// follow each other. After a restart it does go out again, but under the same Message-ID, by which
// receivers can recognize it.
it("a mail that is sent again is the same mail to its receivers", async () => {
  const [userData, keychain] = [tempFolder(), createFakeKeychain()];
  const { mail } = openMail(userData, keychain);
  const { id } = await mail.add(account());
  const draft = { id: "draft-1", account: id, to: "ann@example.com", subject: "Plan", text: "" };
  const before = smtp.received.length;
  // The window was loaded anew, and asks again.
  await Promise.all([mail.send(draft), mail.send(draft)]);
  await mail.send(draft);
  expect(smtp.received).toHaveLength(before + 1);
  // The application was started anew, and doesn't know.
  await openMail(userData, keychain).mail.send(draft);
  // The lines of a raw mail end with CRLF, so the pattern keeps the CR out of the id.
  const ids = smtp.received.slice(-2).map(({ raw }) => /^Message-ID: (.*)\r$/im.exec(String(raw))?.[1]);
  expect(ids).toEqual(["<draft-1@example.com>", "<draft-1@example.com>"]);
});

/**
 * Subfolders of this Maildir begin with a dot, and a message already marked as seen lies in "cur".
 * The first file is the right one only while a single mail has been filed.
 */
function readSentCopy(): Buffer {
  const sentFolder = path.join(imap.maildir, ".Sent", "cur");
  return readFileSync(path.join(sentFolder, readdirSync(sentFolder)[0] ?? ""));
}

describe("the connection", () => {
  it("is shared by requests, and replaced after the server dropped it", async () => {
    const { mail, id, inbox } = await connected();
    // Taken after the account was added, so the sign-in that checks the password isn't counted.
    const before = imap.connections();
    await Promise.all([
      inbox(),
      inbox({ query: "Nummer 7" }),
      mail.list({ account: id, box: "archive" }),
      inbox(),
    ]);
    // Four requests at once, for two folders, have opened a single connection.
    expect(imap.connections()).toBe(before + 1);

    imap.breakNextAnswer();
    // What changes something isn't asked for twice; lists and messages are.
    const [first] = await inbox({ limit: 1 });
    expect(first).toBeDefined();
    expect(await inbox({ limit: 3 })).toHaveLength(3);
    // The list was asked for again on a new connection without the caller noticing, and the next
    // one used that connection too.
    expect(imap.connections()).toBe(before + 2);
    imap.breakNextAnswer();
    expect(await mail.read(first)).toMatchObject({ uid: first?.uid });
    expect(imap.connections()).toBe(before + 3);
    imap.breakNextAnswer();
    // The server may have moved the message before the connection broke, so a second try could
    // report it as gone. The caller is told to look instead.
    await expect(mail.archive(first)).rejects.toThrow("broke off");
  });

  it("is replaced at once when it died while the computer slept", async () => {
    const { inbox } = await connected();
    await inbox();
    imap.silence();
    const [wokenAt, awake] = [performance.now(), Date.now()];
    // An hour later by the clock, the pooled connection is no longer trusted and has to give a
    // sign of life, which the silenced server never sends. The time stands still, so the second
    // list joins the check of the first. performance.now isn't replaced and measures the real
    // wait.
    const clock = vi.spyOn(Date, "now").mockReturnValue(awake + 3_600_000);
    const lists = await Promise.all([inbox({ limit: 1 }), inbox({ limit: 3 })]).finally(() =>
      clock.mockRestore(),
    );
    expect(lists.map((list) => list.length)).toEqual([1, 3]);
    // A server that owes an answer is given a minute.
    expect(performance.now() - wokenAt).toBeLessThan(45_000);
  });

  it("ends with the account", async () => {
    const { mail, id, inbox } = await connected();
    await inbox();
    // An unknown id must neither fail nor touch the other accounts.
    await mail.remove("unknown");
    expect((await mail.accounts()).map((kept: MailAccount) => kept.id)).toEqual([id]);
    // The pooled connection is still fresh at this point, so the list below would succeed if the
    // account weren't looked up again.
    await mail.remove(id);
    expect(await mail.accounts()).toEqual([]);
    await expect(inbox()).rejects.toThrow("That mail account isn't connected any more.");
  });
});

// A name that reads as somebody else's address is blanked, since readers would take it for the
// sender; the full-width sign counts as an @ as well. The sender's own address may stay, whatever
// its capitals, and so may an @ that makes no address.
it.each([
  ["ceo@example.com", "", "another's address"],
  ["CEO <ceo@example.com>", "", "another's address within a name"],
  ["ceo ＠ example.com", "", "another's address in other letters"],
  ["Ann @ Acme", "Ann @ Acme", "no address"],
  ["Evil@Attacker.example", "Evil@Attacker.example", "the sender's own address"],
  ["Ann \u202eexe.fdp", "Ann exe.fdp", "marks that turn the reading direction"],
])("%s as a name shows as “%s”: %s", (name, shown) => {
  expect(toAddress({ name, address: "evil@attacker.example" })).toEqual({
    name: shown,
    address: "evil@attacker.example",
  });
});

it("writes out a domain whose letters look like others", () => {
  // The letters of the domain are Cyrillic and look like Latin ones. In the ASCII form that begins
  // with xn-- nobody can mix them up.
  const cyrillic = { name: "Ann", address: "Ann@\u0430\u0440\u0440\u04cf\u0435.com" };
  expect(toAddress(cyrillic)).toEqual({ name: "Ann", address: "ann@xn--80ak6aa92e.com" });
  // The name is the sender's own address, but in the deceptive letters, so it is dropped all the
  // same.
  expect(toAddress({ ...cyrillic, name: cyrillic.address }).name).toBe("");
});
