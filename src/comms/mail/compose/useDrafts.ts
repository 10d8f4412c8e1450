import { useStored } from "../../../app/useStored.ts";
import type { MailAccount, MailMessage } from "../../../lib/bridgeTypes.ts";
import {
  countWaitingDrafts,
  discardDraft,
  getOpenDraft,
  onDraftsChange,
  openDraft,
  restoreDraft,
  showWaitingDraft,
} from "./drafts.ts";
import { mailReplyDraft, type ReplyKind } from "./reply.ts";
import { mailSourceOf } from "./replyPrompt.ts";

/** The draft to show, and the ways to begin one from here. */
export function useDrafts(accounts: readonly MailAccount[], message: MailMessage | null) {
  const open = useStored(onDraftsChange, getOpenDraft);
  const waiting = useStored(onDraftsChange, countWaitingDrafts);
  return {
    open,
    /** How many were begun before it. */
    waiting,
    showWaiting: showWaitingDraft,
    compose() {
      const [first] = accounts;
      if (first) openDraft({ account: first.id, to: "", cc: "", subject: "", text: "" }, null);
    },
    startMailReply(kind: ReplyKind) {
      const account = accounts.find(({ id }) => id === message?.account) ?? accounts[0];
      if (message && account) openDraft(mailReplyDraft(message, kind, account), mailSourceOf(message));
    },
    /** Answers how to get it back, when the user had written something. */
    discard(): (() => void) | null {
      if (!open) return null;
      discardDraft(open.id);
      return open.touched ? () => restoreDraft(open) : null;
    },
  };
}
