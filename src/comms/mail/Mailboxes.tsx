/*
 * Joins the parts of the mail screen and carries events between them. useMailbox supplies the
 * list, the selection and the opened message; that message goes on to useDrafts, so that replies
 * have something to start from. Buttons and keyboard shortcuts end in the same handlers. The state
 * kept here is the current note, whether the connect form is open, and the account whose password
 * is being renewed.
 */
import { useQueryClient } from "@tanstack/react-query";
import { useCallback, useMemo, useRef, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { confirmAction } from "../../app/notices/notices.ts";
import type { MailAccount } from "../../lib/bridgeTypes.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { ConnectMailboxForm } from "./accounts/ConnectMailboxForm.tsx";
import { NewPasswordForm } from "./accounts/NewPasswordForm.tsx";
import { mailMessageKey, removeMailAccount } from "./backend.ts";
import { MailComposer } from "./compose/MailComposer.tsx";
import { useDrafts } from "./compose/useDrafts.ts";
import { MailList } from "./list/MailList.tsx";
import { refreshBox } from "./list/useMailLists.ts";
import { MailSide } from "./MailSide.tsx";
import { type Note, NoteLine } from "./NoteLine.tsx";
import { MailReader } from "./read/MailReader.tsx";
import { useMailbox } from "./useMailbox.ts";
import { useMailKeys } from "./useMailKeys.ts";

interface MailboxesProps {
  accounts: readonly MailAccount[];
  accountsError: unknown;
  onAccountsChanged(): void;
}

/** Folders and accounts, the list, and beside it what is read or written. */
export function Mailboxes({ accounts, accountsError, onAccountsChanged }: MailboxesProps) {
  const client = useQueryClient();
  // A single slot: a new note replaces the one before it, along with any undo it offered.
  const [note, setNote] = useState<Note | null>(null);
  const [isConnecting, setConnecting] = useState(false);
  // Holds the account itself, not just a flag, since the password form needs to know which one it
  // is for.
  const [renewing, setRenewing] = useState<MailAccount | null>(null);
  const searchBox = useRef<HTMLInputElement>(null);
  // Failures are tied to the open message, so moveOn clears them.
  const showFailure = (error: unknown) => setNote({ text: messageOf(error), isOfMessage: true });
  // Drops only notes tied to a message: a failed action disappears, while "Draft discarded." keeps
  // its undo. The updater form reads the current note without depending on it, so the callback
  // stays the same between renders.
  const moveOn = useCallback(() => setNote((now) => (now?.isOfMessage ? null : now)), []);
  const mailbox = useMailbox(accounts, showFailure, moveOn);
  const { messages, message, selected, readingError } = mailbox;
  const drafts = useDrafts(accounts, message);
  const { startMailReply } = drafts;

  useMailKeys(
    {
      j: mailbox.openNext,
      ArrowDown: mailbox.openNext,
      k: mailbox.openPrevious,
      ArrowUp: mailbox.openPrevious,
      e: mailbox.archive,
      // The reply keys are wrapped to pass the kind of reply; the other mail actions are handed
      // over as they are.
      r: () => startMailReply("reply"),
      a: () => startMailReply("all"),
      f: () => startMailReply("forward"),
      c: drafts.compose,
      u: mailbox.markUnread,
      s: mailbox.star,
      "/": () => {
        searchBox.current?.focus();
        // Selecting the old query lets the next typing replace it.
        searchBox.current?.select();
      },
    },
    drafts.open !== null,
  );

  const discard = () => {
    // Without an undo to offer, no note is set and the current one stays.
    const undo = drafts.discard();
    if (undo) setNote({ text: "Draft discarded.", undo });
  };
  const disconnect = async ({ id, email }: MailAccount) => {
    const isSure = await confirmAction({
      title: `Disconnect ${email}?`,
      message: "Mail stays in the mailbox.",
      confirmLabel: "Disconnect",
    });
    if (!isSure) return;
    // Closed before the removal, so that the reader isn't left on a message whose account is going
    // away.
    if (selected?.account === id) mailbox.close();
    // A failure becomes a note instead of a rejection, so the account list is read again in either
    // case.
    await removeMailAccount(id).catch(showFailure);
    onAccountsChanged();
  };
  // Names are passed only when there are several accounts to tell apart: two give a map from id to
  // address, one gives null. The memo keeps the same object until the accounts change.
  const accountNames = useMemo(
    () => (accounts.length > 1 ? Object.fromEntries(accounts.map(({ id, email }) => [id, email])) : null),
    [accounts],
  );

  // MailPage shows its own form for a loaded empty list, so no accounts and no error here means
  // that they are still loading, and the list is marked incomplete. With an account error, that
  // error replaces the mailbox errors and refreshing asks for the accounts again. A reading error
  // hides a note tied to the message, so the two don't stack.
  return (
    <div className="mail">
      <div className="mail-columns">
        <MailSide
          accounts={accounts}
          box={mailbox.box}
          unseen={mailbox.unseen}
          onCompose={drafts.compose}
          onShowBox={mailbox.showBox}
          onAddAccount={() => setConnecting(true)}
          onRenewPassword={setRenewing}
          onDisconnect={(account) => void disconnect(account)}
        />
        <MailList
          messages={messages}
          errors={accountsError ? [messageOf(accountsError)] : mailbox.errors}
          isLoading={mailbox.isLoading}
          isIncomplete={mailbox.isIncomplete || (accounts.length === 0 && !accountsError)}
          query={mailbox.query}
          selected={mailbox.selectedKey}
          accountNames={accountNames}
          searchBox={searchBox}
          onSearch={mailbox.search}
          onRefresh={accountsError ? onAccountsChanged : mailbox.refresh}
          onOpen={mailbox.open}
        />
        <div className="mail-main">
          {note && !(readingError && note.isOfMessage) && (
            <NoteLine note={note} onDismiss={() => setNote(null)} />
          )}
          {readingError && (
            <NoteLine
              note={{ text: messageOf(readingError) }}
              onDismiss={() => {
                // Also drops the note that the reading error was hiding, which could otherwise
                // appear once the error is gone.
                moveOn();
                mailbox.close();
              }}
            />
          )}
          {isConnecting && (
            <ConnectMailboxForm
              onDone={() => {
                // The form closes first; the new account shows up when the parent has read the
                // list again.
                setConnecting(false);
                onAccountsChanged();
              }}
              onCancel={() => setConnecting(false)}
            />
          )}
          {renewing && (
            <NewPasswordForm
              key={renewing.id}
              account={renewing}
              onDone={() => {
                setRenewing(null);
                // The accounts themselves are unchanged, so only the mail is fetched again, now
                // with the new password in place.
                mailbox.refresh();
              }}
              onCancel={() => setRenewing(null)}
            />
          )}
          {drafts.waiting > 0 && (
            <p className="mail-hint">
              <Button variant="quiet" onClick={drafts.showWaiting}>
                {drafts.waiting === 1 ? "1 more draft" : `${drafts.waiting} more drafts`}
              </Button>
            </p>
          )}
          {drafts.open && (
            <MailComposer
              key={drafts.open.id}
              accounts={accounts}
              open={drafts.open}
              onClose={discard}
              onSent={(account, { refused, isUnfiled }) => {
                const later = "Sent. Its copy comes into Sent when the mail server answers again.";
                // Refused recipients or not decides first: with refused set, the note is cleared
                // and no success is claimed. Otherwise isUnfiled picks the longer text, and either
                // one passes by itself after NoteLine's 6000 ms.
                setNote(refused ? null : { text: isUnfiled ? later : "Sent.", isPassing: true });
                // Not awaited; only the Sent folder of the sending account is refreshed.
                void refreshBox(client, account, "sent");
              }}
            />
          )}
          {message && selected && (
            <MailReader
              key={mailMessageKey(message)}
              message={message}
              starred={selected.flagged}
              address={accounts.find(({ id }) => id === message.account)?.email ?? ""}
              onNote={(text, target) => setNote({ text, target, isOfMessage: true })}
              onReply={startMailReply}
              onArchive={mailbox.archive}
              onMarkUnread={mailbox.markUnread}
              onStar={mailbox.star}
            />
          )}
          {selected && !message && !readingError && <p className="mail-hint mail-opening">Opening…</p>}
          {!selected && !drafts.open && !isConnecting && !renewing && (
            <p className="mail-hint mail-pick">
              Pick a message. Keys: j / k to move, e archive, r reply, a reply all, f forward, c compose, /
              search.
            </p>
          )}
        </div>
      </div>
    </div>
  );
}
