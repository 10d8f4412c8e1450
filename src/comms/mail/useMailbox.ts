/** What the page shows of the mailboxes, and what the user can do with a message. */
import { skipToken, useQuery, useQueryClient } from "@tanstack/react-query";
import { useCallback, useMemo, useState } from "react";
import { useLatest } from "../../app/popup/dismiss.ts";
import type { MailAccount, MailSummary } from "../../lib/bridgeTypes.ts";
import {
  archiveMailMessage,
  type MailBox,
  type MailFlags,
  mailMessageKey,
  readMailMessage,
  setMailFlags,
} from "./backend.ts";
import {
  ASK_SHELL,
  refreshBox,
  refreshFailed,
  showFlags,
  takeFromLists,
  useMailLists,
} from "./list/useMailLists.ts";

/**
 * `message` is the entry as it was when opened. It may be older than the one in the list, or
 * outlive it.
 */
interface Opened {
  message: MailSummary;
  /** Grows with each opening, which marks the message as read again. */
  turn: number;
}

/** `onMoveOn`: the user goes on to another message. */
export function useMailbox(
  accounts: readonly MailAccount[],
  onFailure: (error: unknown) => void,
  onMoveOn: () => void,
) {
  const client = useQueryClient();
  const [box, setBox] = useState<MailBox>("inbox");
  const [query, setQuery] = useState("");
  const [opened, setOpened] = useState<Opened | null>(null);
  /** On their way to the archive. */
  const [leaving, setLeaving] = useState<ReadonlySet<string>>(new Set());

  const lists = useMailLists(accounts, box, query);
  // Hides messages that are being archived before the server has answered. The lists themselves
  // stay untouched until then.
  const messages = useMemo(
    () => lists.messages.filter((message) => !leaving.has(mailMessageKey(message))),
    [lists.messages, leaving],
  );
  const selectedKey = opened && mailMessageKey(opened.message);
  // Is -1 when nothing is open, and also when the open message isn't in the list shown, such as
  // after a new search.
  const place = messages.findIndex((message) => mailMessageKey(message) === selectedKey);
  // The entry in the list comes first, as its flags are newer. The opened one stands in when the
  // list no longer has it.
  const selected = messages[place] ?? opened?.message ?? null;

  // Reads once per opening: the turn is part of the key, and the endless `staleTime` prevents
  // further reads within a turn. With a `gcTime` of 0 nothing is kept of a message that is no
  // longer open.
  const reading = useQuery({
    ...ASK_SHELL,
    queryKey: ["mail-message", selectedKey, opened?.turn],
    queryFn: opened
      ? async () => {
          const { account } = opened.message;
          const message = await readMailMessage(opened.message).catch((error: unknown) => {
            // Another program may have moved it away.
            void refreshBox(client, account, opened.message.box);
            // Thrown again so that it arrives in `readingError`; the refresh only corrects the
            // list.
            throw error;
          });
          showFlags(client, message, { seen: true });
          refreshFailed(client, account);
          return message;
        }
      : skipToken,
    staleTime: Number.POSITIVE_INFINITY,
    gcTime: 0,
  });

  // Read through a ref, so `show` and `open` stay the same functions when a reading fails or
  // recovers.
  const hasFailed = useLatest(reading.error !== null);
  const show = useCallback(
    (message: MailSummary) => {
      const key = mailMessageKey(message);
      setOpened((now) => {
        const isOpen = now && mailMessageKey(now.message) === key;
        // Returning `now` itself changes nothing, so clicking an open message doesn't read it
        // again. After "Mark unread" `seen` is false, and the same click takes turn 3 to 4: a new
        // key, a new reading, and the message is seen again. A failed reading is retried the same
        // way.
        return isOpen && message.seen && !hasFailed.current ? now : { message, turn: (now?.turn ?? 0) + 1 };
      });
    },
    [hasFailed],
  );
  const open = useCallback(
    (message: MailSummary) => {
      onMoveOn();
      show(message);
    },
    [onMoveOn, show],
  );
  const close = () => setOpened(null);

  const flag = async (change: MailFlags) => {
    if (!selected) return;
    try {
      // The lists show the change only after this has succeeded, so a refusal leaves nothing to
      // undo.
      await setMailFlags(selected, change);
      showFlags(client, selected, change);
    } catch (error) {
      onFailure(error);
    }
  };

  /** The next message opens at once; the archived one comes back when the server refuses. */
  const archive = async () => {
    if (!selected || selected.box === "archive") return;
    const key = mailMessageKey(selected);
    // The one below, or at the end of the list the one above: in A, B, C, archiving C opens B.
    // Without the check for -1, a message outside the list would lead to the first one in it.
    const next = place < 0 ? undefined : (messages[place + 1] ?? messages[place - 1]);
    onMoveOn();
    setLeaving((now) => new Set(now).add(key));
    // Calls `show` and not `open`, which would report moving on a second time.
    if (next) show(next);
    else close();
    try {
      await archiveMailMessage(selected);
      // Has to come before the key leaves `leaving` below, or the message would flash up in the
      // list again.
      takeFromLists(client, selected);
    } catch (error) {
      onFailure(error);
      // When only the answer got lost, the message has moved all the same.
      void refreshBox(client, selected.account, box);
      // True while the user is where archiving left them: at `next`, or with nothing open when
      // there was none. Whoever has gone elsewhere isn't pulled back to the failed message.
      const isStillThere = (now: Opened | null) =>
        (now && mailMessageKey(now.message)) === (next ? mailMessageKey(next) : null);
      setOpened((now) => (isStillThere(now) ? { message: selected, turn: (now?.turn ?? 0) + 1 } : now));
    }
    // Runs after success and failure alike. After a failure, this is what brings the message back
    // into the list. It starts from the current set, as other messages may be leaving at the same
    // time.
    setLeaving((now) => new Set([...now].filter((other) => other !== key)));
  };

  return {
    box,
    query,
    messages,
    /** In the inbox, while that is shown. */
    unseen: lists.unseenBeside + messages.filter(({ seen }) => !seen).length,
    errors: lists.errors,
    isLoading: lists.isLoading,
    isIncomplete: lists.isIncomplete,
    selected,
    selectedKey,
    message: reading.data ?? null,
    readingError: reading.error,
    // The open message belongs to the box being left, so it is closed.
    showBox(next: MailBox) {
      setBox(next);
      close();
    },
    search: setQuery,
    refresh: () => void lists.refetch(),
    open,
    // With nothing open `place` is -1, so this opens the first message. At the end of the list it
    // does nothing.
    openNext: () => messages[place + 1] && open(messages[place + 1] as MailSummary),
    // Stops at the first message, which is also where it starts when nothing is open.
    openPrevious: () => messages[0] && open(messages[Math.max(0, place - 1)] as MailSummary),
    close,
    archive,
    markUnread: () => flag({ seen: false }),
    // With nothing selected this would ask for a star, but `flag` returns before it is used.
    star: () => flag({ flagged: !selected?.flagged }),
  };
}
