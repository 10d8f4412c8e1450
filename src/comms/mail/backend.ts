/** The shell's mail backend. It keeps the accounts and their passwords; this page never sees one again. */
import type {
  MailAccount,
  MailAccountInput,
  MailListing,
  MailMessage,
  MailMessageRef,
  MailSendRequest,
  MailSent,
  MailSummary,
} from "../../lib/bridgeTypes.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";

export type MailBox = "inbox" | "archive" | "sent";

/** Recipients are one text, separated by commas. */
export interface MailDraft extends MailSendRequest {
  cc: string;
}

/**
 * Asked afresh at each call, like the lookup in `ask`, so nothing here remembers an earlier
 * answer.
 */
export const isMailAvailable = (): boolean => Boolean(getDesktopBridge()?.mail);

type MailBridge = NonNullable<ReturnType<typeof getDesktopBridge>>["mail"];

/**
 * The calls to the bridge in this module go through here. Because the function is async, a missing
 * bridge shows up as a rejected promise and not as an exception at the call, so callers need one
 * way of handling failures.
 */
async function ask<T>(call: (mail: MailBridge) => Promise<T>): Promise<T> {
  const mail = getDesktopBridge()?.mail;
  if (!mail) throw new Error("Mail works in the Tarnwick desktop app.");
  try {
    // The `await` is needed: returning the bare promise would leave the `try` before it settles,
    // and a rejection would skip the `catch` below.
    return await call(mail);
  } catch (error) {
    // Callers get an Error whose message is the text that `messageOf` draws from the failure, with
    // the original kept as its cause.
    throw new Error(messageOf(error), { cause: error });
  }
}

export const listMailAccounts = (): Promise<MailAccount[]> => ask((mail) => mail.accounts());
export const addMailAccount = (input: MailAccountInput): Promise<MailAccount> =>
  ask((mail) => mail.add(input));
export const renewMailPassword = (account: string, password: string): Promise<unknown> =>
  ask((mail) => mail.renewPassword({ account, password }));
export const removeMailAccount = (id: string): Promise<unknown> => ask((mail) => mail.remove(id));

export const listMailMessages = (
  account: string,
  box: MailBox,
  query = "",
  limit = 50,
): Promise<MailListing> => ask((mail) => mail.list({ account, box, query, limit }));

/**
 * Callers may hand in a whole message, which also fits this type. Picking the fields by hand keeps
 * its text and subject from crossing the bridge, and an empty `validity` is left out altogether.
 */
const refOf = ({ account, box, uid, validity }: MailMessageRef): MailMessageRef => ({
  account,
  box,
  uid,
  ...(validity && { validity }),
});

export const readMailMessage = (message: MailMessageRef): Promise<MailMessage> =>
  ask((mail) => mail.read(refOf(message)));

export type MailFlags = Partial<Pick<MailSummary, "seen" | "flagged">>;
/**
 * Just the flags present in `change` are added to the reference, so marking a mail as seen says
 * nothing about whether it is flagged.
 */
export const setMailFlags = (message: MailMessageRef, change: MailFlags): Promise<unknown> =>
  ask((mail) => mail.flags({ ...refOf(message), ...change }));

export const archiveMailMessage = (message: MailMessageRef): Promise<unknown> =>
  ask((mail) => mail.archive(refOf(message)));

export const sendMail = (draft: MailDraft): Promise<MailSent> => ask((mail) => mail.send(draft));

/** The identity of a message in the page. In a mailbox that was built anew, its number is another message's. */
export const mailMessageKey = ({ account, box, uid, validity = "" }: MailMessageRef): string =>
  `${account}:${box}:${validity}:${uid}`;
