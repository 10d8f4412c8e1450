/** Where the mail servers of an address are. */
import type { MailServer } from "../../../lib/bridgeTypes.ts";

export interface MailPreset {
  label: string;
  imap: MailServer;
  smtp: MailServer;
  /** Where the provider lets its users make a password for one program. */
  appPasswordUrl?: string;
  note?: string;
}

/**
 * Port 993 speaks TLS from the first byte, hence `secure: true`.
 */
const imap = (host: string): MailServer => ({ host, port: 993, secure: true });
/**
 * Port 465 is the sending side's counterpart with TLS from the start. A provider that uses another
 * port, such as iCloud Mail with 587, writes its server object out instead of calling this.
 */
const smtp = (host: string): MailServer => ({ host, port: 465, secure: true });

/**
 * Domains are compared whole and in lower case, so each spelling needs an entry of its own:
 * `googlemail.com` is listed beside `gmail.com`, and a subdomain of either would not match.
 */
const PROVIDERS: readonly (MailPreset & { domains: readonly string[] })[] = [
  {
    label: "Gmail",
    domains: ["gmail.com", "googlemail.com"],
    imap: imap("imap.gmail.com"),
    smtp: smtp("smtp.gmail.com"),
    appPasswordUrl: "https://myaccount.google.com/apppasswords",
    note: "Use an app password (needs 2-Step Verification on the Google account).",
  },
  {
    label: "iCloud Mail",
    domains: ["icloud.com", "me.com", "mac.com"],
    imap: imap("imap.mail.me.com"),
    smtp: { host: "smtp.mail.me.com", port: 587, secure: false },
    appPasswordUrl: "https://account.apple.com/account/manage",
    note: "Use an app-specific password from your Apple Account.",
  },
  {
    label: "Fastmail",
    domains: ["fastmail.com", "fastmail.fm"],
    imap: imap("imap.fastmail.com"),
    smtp: smtp("smtp.fastmail.com"),
    appPasswordUrl: "https://app.fastmail.com/settings/security/devicekeys",
    note: "Use an app password.",
  },
  {
    label: "Yahoo Mail",
    domains: ["yahoo.com", "ymail.com"],
    imap: imap("imap.mail.yahoo.com"),
    smtp: smtp("smtp.mail.yahoo.com"),
    appPasswordUrl: "https://login.yahoo.com/account/security/app-passwords",
    note: "Use an app password.",
  },
  {
    label: "Zoho Mail",
    domains: ["zohomail.com"],
    imap: imap("imap.zoho.com"),
    smtp: smtp("smtp.zoho.com"),
  },
];

const domainOf = (address: string) => address.trim().toLowerCase().split("@")[1] ?? "";

/**
 * Returns the shared table entry itself, not a copy, so callers must not change it. An unknown or
 * empty domain gives null.
 */
export function mailPresetForAddress(address: string): MailPreset | null {
  const domain = domainOf(address);
  return PROVIDERS.find(({ domains }) => domains.includes(domain)) ?? null;
}

/** What most other domains use. */
export function genericMailPreset(address: string): MailPreset {
  const domain = domainOf(address);
  return {
    label: "Servers",
    imap: imap(domain && `imap.${domain}`),
    smtp: smtp(domain && `smtp.${domain}`),
  };
}

/** These mailboxes take no passwords from mail programs. */
export const isOutlookFamilyAddress = (address: string): boolean =>
  /^(?:outlook|hotmail|live|msn)\.[a-z.]+$/.test(domainOf(address));
