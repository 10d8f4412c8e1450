/**
 * Mails being written. They outlive the page, the window and a crash, and each is sent by one call at a
 * time wherever the user is meanwhile.
 */

import type { MailSent } from "../../../lib/bridgeTypes.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { getAccount } from "../../../services/account.ts";
import { createLocalStore } from "../../../services/localStore.ts";
import { type MailDraft, sendMail } from "../backend.ts";
import type { MailSource } from "./replyPrompt.ts";

export interface OpenDraft {
  id: string;
  draft: MailDraft;
  /** The mail that is answered or forwarded. */
  source: MailSource | null;
  /** Texts of the user in whose place the model wrote, the last one last. */
  replaced?: readonly string[];
  /** Who writes it, by mail address. */
  writer?: string | undefined;
  /** Names the mail to its receivers, from the first attempt to send it until its words change. */
  mailId?: string;
  /** The user has written in it. */
  touched: boolean;
  sending: boolean;
  /** Why it wasn't sent. */
  error: string;
}

const INTERRUPTED =
  "Tarnwick closed while this was being sent, so it may be out already, even without a copy in Sent. Ask a receiver before you send it again.";

const store = createLocalStore<readonly OpenDraft[]>({
  key: "tarnwick.mail.drafts",
  // Nothing is under way any more when the stored list is read.
  read: (stored) =>
    (Array.isArray(stored) ? (stored as OpenDraft[]) : []).map((open) =>
      open.sending ? { ...open, sending: false, error: INTERRUPTED } : open,
    ),
  followOtherWindows: false,
});

export const onDraftsChange = store.subscribe;
/** Who signs in next doesn't see them. Those of earlier versions name nobody. */
const isOwn = ({ writer }: OpenDraft) => !writer || writer === getAccount()?.email;
const ownDrafts = () => store.get().filter(isOwn);
/** The one to show: the latest begun. Those before it come back when it is sent or discarded. */
export const getOpenDraft = (): OpenDraft | null => ownDrafts().at(-1) ?? null;

export const countWaitingDrafts = (): number => Math.max(ownDrafts().length - 1, 0);
/** Each in turn, when this is asked again and again. */
export const showWaitingDraft = (): void =>
  store.set((drafts) => {
    const first = drafts.find(isOwn);
    return first ? [...drafts.filter((open) => open !== first), first] : drafts;
  });

export function openDraft(draft: MailDraft, source: MailSource | null): void {
  const open: OpenDraft = {
    id: crypto.randomUUID(),
    draft,
    source,
    writer: getAccount()?.email,
    touched: false,
    sending: false,
    error: "",
  };
  store.set((drafts) => [...drafts.filter(({ touched, sending }) => touched || sending), open]);
}

export const restoreDraft = (open: OpenDraft): void => store.set((drafts) => [...drafts, open]);
export const discardDraft = (id: string): void =>
  store.set((drafts) => drafts.filter((open) => open.id !== id));

const patch = (id: string, change: Partial<OpenDraft>) =>
  store.set((drafts) => drafts.map((open) => (open.id === id ? { ...open, ...change } : open)));

export const changeDraft = (id: string, change: (draft: MailDraft) => MailDraft): void => {
  const open = store.get().find((other) => other.id === id);
  if (open && !open.sending) patch(id, { draft: change(open.draft), touched: true, mailId: undefined });
};

export const setReplaced = (id: string, replaced: readonly string[]): void => patch(id, { replaced });

/** A new draft to the receivers whom the server refused: the others have the mail. */
function draftForRefused(
  { draft, source, writer }: OpenDraft,
  refused: NonNullable<MailSent["refused"]>,
): void {
  const addresses = refused.map(({ address }) => address).join(", ");
  const [first] = refused;
  restoreDraft({
    id: crypto.randomUUID(),
    draft: { ...draft, to: addresses, cc: "" },
    source,
    writer,
    touched: true,
    sending: false,
    error: `Sent, but not to ${addresses}: ${first?.reason}. This draft is for them alone.`,
  });
}

/** Answers what became of it when this call has sent it; the reason for a failure stays with the draft. */
export async function sendDraft(id: string, account: string): Promise<MailSent | null> {
  const open = store.get().find((other) => other.id === id);
  if (!open || open.sending) return null;
  const mailId = open.mailId ?? crypto.randomUUID();
  patch(id, { sending: true, touched: true, error: "", mailId });
  try {
    const sent = await sendMail({ ...open.draft, account, id: mailId });
    discardDraft(id);
    if (sent.refused?.length) draftForRefused(open, sent.refused);
    return sent;
  } catch (error) {
    patch(id, { sending: false, error: messageOf(error) });
    return null;
  }
}
