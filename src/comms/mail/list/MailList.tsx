/*
 * Shows the mails of a box with a search field, failures and a hint on top. The data come in
 * through props in the order to be shown, and searching, refreshing and opening go back out as
 * callbacks. Its own state is only the text being typed, which becomes the query on Enter. The
 * selection also comes from outside, as a message key; the matching row is marked with
 * aria-current, and an effect finds it by that mark to keep it in view.
 */
import { type KeyboardEvent, memo, type RefObject, useEffect, useRef, useState } from "react";
import { IconButton } from "../../../app/controls/Button.tsx";
import { TextField } from "../../../app/controls/TextField.tsx";
import { Icon } from "../../../app/icons/Icon.tsx";
import { isFocusLost } from "../../../app/lostFocus.ts";
import type { MailSummary } from "../../../lib/bridgeTypes.ts";
import { mailMessageKey } from "../backend.ts";
import { addressDisplayName, formatAddressList, formatMailDate } from "../texts.ts";
import "./mailList.css";

/** So many mails of a box are asked for. */
const NEWEST = 50;

interface MailListProps {
  /**
   * Shown in the given order; nothing is sorted here.
   */
  messages: readonly MailSummary[];
  /**
   * Each text is also the React key of its paragraph.
   */
  errors: readonly string[];
  isLoading: boolean;
  /** More may come that nobody has seen yet. */
  isIncomplete: boolean;
  /**
   * The search the messages belong to, not what is being typed.
   */
  query: string;
  /**
   * A key as mailMessageKey makes it, or null when no message is selected.
   */
  selected: string | null;
  /** Address by account id, when the list mixes several accounts. */
  accountNames: Readonly<Record<string, string>> | null;
  /**
   * Owned by the caller, which can thus reach the field as well.
   */
  searchBox: RefObject<HTMLInputElement | null>;
  onSearch(query: string): void;
  onRefresh(): void;
  onOpen(message: MailSummary): void;
}

export function MailList(props: MailListProps) {
  const { messages, errors, isLoading, isIncomplete, query, selected, accountNames, searchBox, onOpen } =
    props;
  // The query only seeds the field. After that the two may differ until Enter sends the trimmed
  // text.
  const [text, setText] = useState(query);
  const rows = useSelectedInView(selected);

  const isEmpty = messages.length === 0;
  const nothing = query ? "No mail matches." : "Nothing here.";
  // An account still awaited shows "Loading…" even beside mails already listed, whereas a mere
  // refresh shows it only over an empty list. An empty list with an error gets no hint, since a
  // failure doesn't prove that the box is empty.
  const hint =
    isIncomplete || (isEmpty && isLoading) ? "Loading…" : isEmpty && errors.length === 0 ? nothing : null;

  // Escape only leaves the field: the typed text and the current query stay.
  const onSearchKey = (event: KeyboardEvent) => {
    if (event.key === "Enter") props.onSearch(text.trim());
    else if (event.key === "Escape") searchBox.current?.blur();
  };
  return (
    <section className="mail-list" aria-label="Messages">
      <div className="mail-list-head">
        <TextField
          ref={searchBox}
          icon="search"
          aria-label="Search mail"
          placeholder="Search mail (/)"
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={onSearchKey}
        />
        <IconButton icon="refresh" label="Refresh" disabled={isLoading} onClick={props.onRefresh} />
      </div>
      {errors.map((error) => (
        <p key={error} className="mail-error selectable" role="alert">
          {error}
        </p>
      ))}
      {hint && <p className="mail-hint mail-list-note">{hint}</p>}
      <ul ref={rows}>
        {messages.map((message) => {
          // Serves as React key and for the comparison with the selection, so both must be built
          // by the same function.
          const key = mailMessageKey(message);
          return (
            <MailRow
              key={key}
              message={message}
              time={formatMailDate(message.date)}
              isSelected={key === selected}
              accountName={accountNames?.[message.account]}
              onOpen={onOpen}
            />
          );
        })}
      </ul>
      {messages.length >= NEWEST && (
        <p className="mail-hint mail-list-note">
          {query
            ? `These are the newest ${NEWEST} that match. A longer phrase finds older ones.`
            : `These are the newest ${NEWEST} of each box. Search finds older ones.`}
        </p>
      )}
    </section>
  );
}

interface MailRowProps {
  message: MailSummary;
  /** Another one from midnight on, while the message stays the same. */
  time: string;
  /**
   * Sets aria-current, by which useSelectedInView finds the row.
   */
  isSelected: boolean;
  accountName?: string;
  onOpen(message: MailSummary): void;
}

/**
 * Memoised, so a row renders again only when a prop changes. This relies on unchanged messages
 * staying the same objects, as showFlags leaves them, and on a stable onOpen.
 */
const MailRow = memo(function MailRow(props: MailRowProps) {
  const { message, time, isSelected, accountName, onOpen } = props;
  const { box, from, to, subject, date, seen, flagged } = message;
  return (
    <li>
      <button
        type="button"
        className={`mail-row ${seen ? "" : "is-unread"}`}
        aria-current={isSelected || undefined}
        onClick={() => onOpen(message)}
      >
        <span className="mail-row-top">
          {!seen && <span className="mail-dot" role="img" aria-label="Unread" />}
          {flagged && (
            <span className="mail-star" role="img" aria-label="Starred">
              <Icon name="star" size={12} fill="currentColor" />
            </span>
          )}
          <span className="mail-row-who">
            {box === "sent" ? formatAddressList(to) : addressDisplayName(from)}
          </span>
          <time dateTime={date}>{time}</time>
        </span>
        <span className="mail-row-subject">{subject || "(no subject)"}</span>
        {accountName && <span className="mail-row-account">{accountName}</span>}
      </button>
    </li>
  );
});

/** Keys move the selection without the focus: both stay on the same entry, and in view. */
function useSelectedInView(selected: string | null) {
  const rows = useRef<HTMLUListElement>(null);
  useEffect(() => {
    // Effects run after the DOM is updated, so the mark is already on the new row. There is no row
    // when nothing is selected or the selected message isn't listed.
    const row = selected && rows.current?.querySelector<HTMLElement>("[aria-current]");
    if (!row) return;
    // "nearest" scrolls just as far as needed and not at all when the row is fully in view.
    row.scrollIntoView({ block: "nearest" });
    // The focus is taken only when it is lost or already in the list. Otherwise a change of
    // selection would pull it out of the search field or a draft.
    if (isFocusLost() || rows.current?.contains(document.activeElement)) {
      // The line above has done the scrolling; a second one by the browser could move the list
      // further.
      row.focus({ preventScroll: true });
    }
  }, [selected]);
  return rows;
}
