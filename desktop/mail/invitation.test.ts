/*
 * Parses a whole mail with a calendar part and checks the lines made from its event, so the mail
 * parser and the invitation text are tested together.
 */
import { expect, test } from "vitest";
import { parseMail } from "../../system/mail/parseMail.ts";
import { invitationText } from "./invitation.ts";

const mailWith = (event: string) =>
  Buffer.from(
    `From: Ada <ada@example.org>\r\nSubject: Budget\r\nMIME-Version: 1.0\r\nContent-Type: multipart/alternative; boundary=x\r\n\r\n--x\r\nContent-Type: text/plain\r\n\r\nAgenda\r\n--x\r\nContent-Type: text/calendar; method=REQUEST\r\n\r\nBEGIN:VCALENDAR\r\nVERSION:2.0\r\nBEGIN:VEVENT\r\nUID:1\r\n${event}\r\nEND:VEVENT\r\nEND:VCALENDAR\r\n--x--\r\n`,
  );

// The hours are left open because they depend on the time zone of the machine. The whole-day event
// ends on the 11th, which is exclusive, and so shows the 10th alone. Without a start the answer is
// empty.
test.each([
  [
    "SUMMARY:Budget\r\nLOCATION:Room 5\r\nDTSTART:20270110T130000Z\r\nDTEND:20270110T140000Z",
    /^Budget\nSunday, January 10, 2027.*\nRoom 5$/,
  ],
  [
    "SUMMARY:Fair\r\nDTSTART;VALUE=DATE:20270110\r\nDTEND;VALUE=DATE:20270111",
    /^Fair\nSunday, January 10, 2027$/,
  ],
  ["SUMMARY:No time", /^$/],
])("an invitation says what, when and where: %j", async (event, text) => {
  const { attachments } = await parseMail(mailWith(event));
  expect(await invitationText(attachments, "en-US")).toMatch(text);
});
