/*
 * Lets people write to an agent by SMS through a Twilio number. Connecting only checks that the
 * account owns the number; the user enters the address in Twilio's console. Incoming forms are
 * checked against a signature made with the auth token, and answers go back to the sender from the
 * same number.
 */
import { createHmac } from "node:crypto";
import { callService } from "../../shared/callService.ts";
import { failure } from "../../shared/errors.ts";
import { isSameText } from "../../shared/isSameText.ts";
import { splitText } from "../../shared/splitText.ts";
import { type ChatApp, type Credentials, notFromService } from "./chatApp.ts";

const TWILIO = "Twilio";
const MAX_TEXT = 1500;

interface TwilioReply {
  message?: string;
  incoming_phone_numbers?: { phone_number: string }[];
}

/**
 * Sends a GET without a form and a POST with one. A refusal becomes a 422 with Twilio's own
 * reason.
 */
async function call(api: string, credentials: Credentials, path: string, form?: Record<string, string>) {
  const { account_sid = "", auth_token = "" } = credentials;
  // The SID becomes part of the path, so characters such as a slash may not get in.
  if (!/^\w+$/.test(account_sid)) throw failure(422, "This isn't an Account SID of Twilio.");
  const key = Buffer.from(`${account_sid}:${auth_token}`).toString("base64");
  const reply = await callService<TwilioReply>(TWILIO, `${api}/2010-04-01/Accounts/${account_sid}/${path}`, {
    headers: { authorization: `Basic ${key}` },
    ...(form && { method: "POST", body: new URLSearchParams(form) }),
  });
  if (!reply.ok) throw failure(422, `Twilio refused: ${reply.body.message ?? "no reason given"}.`);
  return reply.body;
}

export const sms = (api = "https://api.twilio.com"): ChatApp => ({
  name: "SMS (Twilio)",
  fields: ["account_sid", "auth_token", "phone_number"],
  needsSenders: true,
  async connect(credentials) {
    const number = credentials.phone_number ?? "";
    const path = `IncomingPhoneNumbers.json?PhoneNumber=${encodeURIComponent(number)}`;
    const { incoming_phone_numbers: owned = [] } = await call(api, credentials, path);
    // Compared exactly, because the number is later used as the sender of each answer.
    if (!owned.some(({ phone_number }) => phone_number === number)) {
      throw failure(422, `This Twilio account has no number ${number}.`);
    }
    return {
      label: number,
      setup: [
        "Open the number in the Twilio console.",
        "Under “A message comes in” choose “Webhook” with HTTP POST, enter the address below, and save.",
      ],
    };
  },
  read({ url, header, body }, { auth_token = "" }) {
    const form = new URLSearchParams(body);
    // Twilio signs the address followed by each name and value, sorted by name. Any change to a
    // field gives another signature.
    const signed =
      url +
      [...form]
        .sort(([a], [b]) => (a < b ? -1 : 1))
        .flat()
        .join("");
    const expected = createHmac("sha1", auth_token).update(signed).digest("base64");
    if (!isSameText(expected, header("x-twilio-signature") ?? "")) throw notFromService(TWILIO);
    const [key, sender, text] = ["MessageSid", "From", "Body"].map((name) => form.get(name)?.trim());
    // A message without text, such as one with only a picture, is ignored.
    return key && sender && text ? { key, sender, text, replyTo: sender } : null;
  },
  split: (text) => splitText(text, MAX_TEXT),
  async send(credentials, to, text) {
    const message = { From: credentials.phone_number ?? "", To: to, Body: text };
    await call(api, credentials, "Messages.json", message);
  },
});
