/*
 * Checks the texts a mail turns into for Spaces, the CRM and an issue. Each case varies one small
 * base mail and looks at what the functions return, so no page or server is needed. Limits,
 * missing subjects and the choice of the other person are covered along with the plain case.
 */
import { expect, it } from "vitest";
import type { MailMessage } from "../../../lib/bridgeTypes.ts";
import { capturedEmail, captureNote, issueOf, sharedText } from "./forwardTexts.ts";

const ann = { name: "Ann", address: "ann@example.com" };
const me = { name: "", address: "me@example.org" };
/**
 * The cast allows a mail with just the fields these functions read. Its text has two lines and a
 * trailing space, so that quoting and trimming show.
 */
const mail = (fields: Partial<MailMessage>) =>
  ({
    subject: "Offer",
    from: ann,
    to: [me],
    date: "2025-03-10T09:00:00Z",
    text: "Hello\nthere ",
    ...fields,
  }) as MailMessage;

it("quotes a mail in a message, never longer than one may be", () => {
  // The source line is split off and matched by a pattern below, which leaves the form of the date
  // open except for the year.
  const [note, empty, title, source, gap, ...quote] = sharedText(mail({}), " Look ").split("\n");
  expect([note, empty, title, gap, quote]).toEqual([
    "Look",
    "",
    "**Email: Offer**",
    "",
    ["> Hello", "> there"],
  ]);
  expect(source).toMatch(/^From Ann <ann@example.com>, .*2025/);
  expect(sharedText(mail({ subject: "" }), "x".repeat(5000))).toHaveLength(3800);
});

it("ends a part of a mail so that nobody takes it for the whole", () => {
  // 13 characters 2000 times make 26,000, more than the largest limit, 20,000 for an issue.
  const long = mail({ text: "Price: 15000 ".repeat(2000) });
  const parts = [sharedText(long, ""), capturedEmail(long, me.address)?.excerpt, issueOf(long).description];
  expect(parts.map((part) => part?.at(-1))).toEqual(["…", "…", "…"]);
});

it("finds the person at the other end", () => {
  // The own address comes in capitals to show that case doesn't matter.
  expect(capturedEmail(mail({}), "ME@example.org")).toMatchObject({
    email: ann.address,
    direction: "received",
  });
  const sent = mail({ from: me, to: [ann] });
  expect(capturedEmail(sent, "ME@example.org")).toMatchObject({ email: ann.address, direction: "sent" });
  expect(capturedEmail(mail({ from: me, to: [] }), me.address)).toBeNull();
});

it.each([
  [true, true, "Added Ann and a new company, Acme, in the CRM."],
  [true, false, "Added Ann at Acme in the CRM."],
  [false, true, "Logged email on Ann and a new company, Acme, in the CRM."],
  [false, false, "Logged email on Ann at Acme in the CRM."],
  [true, null, "Added Ann in the CRM."],
  [false, null, "Logged email on Ann in the CRM."],
])("new contact %s, new company %s", (created_contact, newCompany, note) => {
  // Null stands for a contact without a company, which the note then leaves out.
  const account = newCompany === null ? null : { name: "Acme" };
  expect(captureNote({ contact: ann, account, created_contact, created_account: newCompany === true })).toBe(
    note,
  );
});

it("makes an issue of a mail without a subject", () =>
  expect(issueOf(mail({ subject: "" }))).toMatchObject({
    title: "Email from Ann",
    description: expect.stringMatching(/^From Ann <ann@example.com>, .*\n\nHello\nthere$/),
  }));
