import { messageOf } from "../../src/lib/messageOf.ts";
import { checkAddresses, messageIdOf } from "../../system/mail/addresses.ts";
import { isOutOfReach, reasonOf } from "../../system/mail/reasonOf.ts";
import type { MailLogin } from "../../system/mail/servers.ts";
import type { Services } from "../group.ts";
import type { MailSettings } from "../settings.ts";
import { failure, PassingFailure } from "../shared/errors.ts";
import type { Background } from "../shared/lease.ts";
import { type IncomingMail, readNewMail } from "./incoming.ts";

export interface OutgoingMail {
  to: string | string[];
  subject: string;
  text: string;
  html?: string;
  replyTo?: string;
  attachments?: { name: string; contentType: string; content: Buffer }[];
  /** A calendar file (.ics) that mail programs offer to take over: an invitation, a change or a cancellation. */
  calendar?: { method: "request" | "cancel"; content: string };
  /** Id of the message that this answers: mail programs then show both as one conversation. */
  inReplyTo?: string;
  /** The mail's id, the same for each try: the mail server may have taken it although its answer didn't come. */
  id?: string;
}

/** Answers whether the message was meant for it. May see one again when it failed or the process died meanwhile. */
export type TakeMail = (mail: IncomingMail) => boolean | Promise<boolean>;

/** Mail of the team modules, over the one account in the settings. */
export interface Mail extends Background {
  readonly ready: boolean;
  /** Answers the message's id once the mail server has taken it for everybody; else it fails with a sentence. */
  send(mail: OutgoingMail): Promise<string>;
  /** New messages go to one module after another, until one takes them. */
  onIncoming(take: TakeMail): void;
}

const LOOK_EVERY_MS = 30_000;
/** A message on which a module fails each time must not keep back all later ones. */
const MOST_TRIES = 3;

const loginOf = (mail: MailSettings): MailLogin => ({
  account: { user: mail.user || mail.address, imap: mail.imap, smtp: mail.smtp },
  password: mail.password,
});

/** The server can't be reached, or says with a 4xx that it may take the message later. */
function mayPass(error: unknown): boolean {
  const { responseCode } = error as { responseCode?: number };
  return responseCode ? responseCode < 500 : isOutOfReach(error);
}

export function createMail(
  { db, settings, address }: Pick<Services, "db" | "settings" | "address">,
  refreshSettings: () => void,
): Mail {
  const takers: TakeMail[] = [];
  const tries = new Map<string, number>();
  let timer: NodeJS.Timeout | undefined;
  let stop = new AbortController();
  let looking = Promise.resolve();
  let complaint = "";

  const account = () => {
    refreshSettings();
    return settings.mail;
  };

  const take = async (mail: IncomingMail) => {
    try {
      for (const wants of takers) if (await wants(mail)) return true;
      return false;
    } catch (error) {
      const tried = (tries.get(mail.messageId) ?? 0) + 1;
      tries.set(mail.messageId, tried);
      if (tried < MOST_TRIES) throw error;
      tries.delete(mail.messageId);
      console.error(`[control-plane] mail ${mail.messageId} was left unread:`, error);
      return false;
    }
  };

  const look = async () => {
    try {
      const mail = takers.length > 0 ? account() : null;
      if (mail) await readNewMail(db, loginOf(mail), stop.signal, take);
      complaint = "";
    } catch (error) {
      if (stop.signal.aborted) return;
      // Once, not every half minute.
      if (complaint !== reasonOf(error))
        console.error("[control-plane] mail can't be read:", reasonOf(error));
      complaint = reasonOf(error);
    }
    if (!stop.signal.aborted) timer = setTimeout(lookNow, LOOK_EVERY_MS);
  };
  const lookNow = () => {
    looking = look();
  };

  return {
    get ready() {
      return account() !== null;
    },
    async send({ attachments = [], calendar, to, id = "", ...mail }) {
      const from = account();
      if (!from) {
        throw failure(
          503,
          `Nothing was sent: this control plane has no mail account yet. ${address()}/docs/team#mail says how to add one.`,
        );
      }
      const recipients = [to].flat();
      try {
        checkAddresses(...recipients);
      } catch (error) {
        throw failure(422, messageOf(error));
      }
      const { smtpTransport } = await import("../../system/mail/servers.ts");
      const transport = smtpTransport(loginOf(from));
      try {
        const { messageId, rejected } = await transport.sendMail({
          ...mail,
          to: recipients,
          from: { name: from.name, address: from.address },
          messageId: messageIdOf(id, from.address),
          references: mail.inReplyTo,
          headers: { "auto-submitted": "auto-generated" },
          icalEvent: calendar && { filename: "invite.ics", ...calendar },
          attachments: attachments.map(({ name, ...rest }) => ({ filename: name, ...rest })),
          disableFileAccess: true,
          disableUrlAccess: true,
        });
        if (rejected.length > 0) throw new Error(`it takes no mail for ${rejected.join(", ")}.`);
        return messageId;
      } catch (error) {
        const reason = `The mail server ${from.smtp.host} didn't take the message: ${reasonOf(error)}`;
        throw mayPass(error) ? new PassingFailure(502, reason) : failure(502, reason);
      } finally {
        transport.close();
      }
    },
    onIncoming: (wants) => void takers.push(wants),
    begin() {
      stop = new AbortController();
      lookNow();
    },
    async pause() {
      clearTimeout(timer);
      stop.abort();
      await looking;
    },
  };
}
