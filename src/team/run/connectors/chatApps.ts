/*
 * Holds, for each kind of chat app, the texts and credential fields from which the connector form
 * is built, and turns the typed sender list into an array.
 */
import type { ConnectorKind } from "../../../lib/agentTeam/records.ts";

interface CredentialField {
  /**
   * The name under which the form sends the value. It need only be unique within one app.
   */
  key: string;
  label: string;
  /**
   * True makes the form use a password input, false a plain text one.
   */
  isSecret: boolean;
}

interface ChatAppTexts {
  name: string;
  fields: readonly CredentialField[];
  /** Who may write to the member. */
  senders: string;
}

/**
 * The Record type makes the compiler ask for an entry here as soon as ConnectorKind gains a
 * member. The form offers the apps in the order in which they are written.
 */
export const CHAT_APPS: Record<ConnectorKind, ChatAppTexts> = {
  slack: {
    name: "Slack",
    fields: [
      { key: "bot_token", label: "Bot User OAuth Token (xoxb-…)", isSecret: true },
      { key: "signing_secret", label: "Signing Secret", isSecret: true },
    ],
    senders: "Optional: only these Slack member ids",
  },
  telegram: {
    name: "Telegram",
    fields: [{ key: "bot_token", label: "Bot token from @BotFather", isSecret: true }],
    senders: "Telegram user ids allowed to message (required)",
  },
  sms: {
    name: "SMS (Twilio)",
    fields: [
      { key: "account_sid", label: "Twilio Account SID", isSecret: false },
      { key: "auth_token", label: "Twilio Auth Token", isSecret: true },
      { key: "phone_number", label: "Twilio number (+15551234567)", isSecret: false },
    ],
    senders: "Phone numbers allowed to text (required)",
  },
};

/** Each once, in the order of the text. */
export const parseSenderList = (text: string): string[] => [
  ...new Set(text.split(/[\s,;]+/).filter(Boolean)),
];
