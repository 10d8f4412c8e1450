/*
 * Shows one mail message from top to bottom: heading, toolbar, a warning where the sender isn't
 * confirmed, forwarding, body and attachments. It holds no state; what it shows comes in through
 * the props, and the toolbar only calls back to the parent, which changes the message or the
 * selection. The body takes one of two ways. HTML or pictures go to `MailHtmlDocument`, which
 * cleans and frames them, while a message with neither is shown as plain text.
 */
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import { Icon } from "../../../app/icons/Icon.tsx";
import type { MailMessage } from "../../../lib/bridgeTypes.ts";
import { escapeHtmlText } from "../../../lib/escapeHtml.ts";
import { formatFileSize } from "../../../lib/format/size.ts";
import { formatDateTime } from "../../../lib/format/time.ts";
import type { Target } from "../../../lib/target.ts";
import type { ReplyKind } from "../compose/reply.ts";
import { MailForwardActions } from "../forward/MailForwardActions.tsx";
import { addressDisplayName, formatAddressList } from "../texts.ts";
import { MailHtmlDocument } from "./MailHtmlDocument.tsx";
import "./mailReader.css";

/**
 * `starred` comes beside the message and alone decides the label and class of the star button, so
 * the parent can change it without reading the message again.
 */
interface MailReaderProps {
  message: MailMessage;
  starred: boolean;
  /** The user's own in the mail's account. */
  address: string;
  /**
   * Serves three buttons, which differ only in the kind they pass: "reply", "all" or "forward".
   */
  onReply(kind: ReplyKind): void;
  onArchive(): void;
  onMarkUnread(): void;
  onStar(): void;
  /**
   * Not called here, but handed on to `MailForwardActions`.
   */
  onNote(text: string, target?: Target): void;
}

/** Needs the message's identity as its key: what one message may load says nothing about the next. */
export function MailReader({ message, starred, address, ...actions }: MailReaderProps) {
  // `text` is needed even when there is HTML, as `MailHtmlDocument` falls back to it for a
  // document it gives up on.
  const { subject, from, date, to, cc, attachments, html, pictures, text } = message;
  return (
    <article className="mail-reader" aria-label={subject || "(no subject)"}>
      <header className="selectable">
        <h2>{subject || "(no subject)"}</h2>
        <p>
          <strong>{addressDisplayName(from)}</strong> <span>&lt;{from.address}&gt;</span>{" "}
          <time dateTime={date}>{formatDateTime(date)}</time>
        </p>
        <p className="mail-recipients">
          To {formatAddressList(to)}
          {cc.length > 0 && ` · Cc ${formatAddressList(cc)}`}
        </p>
      </header>
      <div className="mail-buttons" role="toolbar" aria-label="Message">
        <Button data-tip="Reply (r)" onClick={() => actions.onReply("reply")}>
          Reply
        </Button>
        <Button data-tip="Reply all (a)" onClick={() => actions.onReply("all")}>
          Reply all
        </Button>
        <Button data-tip="Forward (f)" onClick={() => actions.onReply("forward")}>
          Forward
        </Button>
        {message.box !== "archive" && (
          <Button data-tip="Archive (e)" onClick={actions.onArchive}>
            Archive
          </Button>
        )}
        <IconButton icon="mail" label="Mark unread" tip="Mark unread (u)" onClick={actions.onMarkUnread} />
        <IconButton
          icon="star"
          label={starred ? "Unstar" : "Star"}
          tip="Star (s)"
          className={starred ? "mail-star is-on" : ""}
          onClick={actions.onStar}
        />
      </div>
      {message.isForged && (
        <p className="mail-blocked" role="alert">
          The mail server couldn't confirm that this message comes from {from.address.split("@").at(-1)}.
        </p>
      )}
      <MailForwardActions message={message} address={address} onNote={actions.onNote} />
      {html || pictures.length > 0 ? (
        <MailHtmlDocument html={html || pageOf(text)} pictures={pictures} text={text} />
      ) : (
        <pre className="mail-plain selectable">{text}</pre>
      )}
      {message.isCut && <p className="mail-hint">This message is too long to be shown whole.</p>}
      {attachments.length > 0 && (
        <ul className="mail-attachments" aria-label="Attachments">
          {attachments.map(({ filename, size }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two attachments can be alike, and none moves
            <li key={index}>
              <Icon name="files" size={13} />
              <span>{filename}</span>
              <small>{formatFileSize(size)}</small>
            </li>
          ))}
        </ul>
      )}
    </article>
  );
}

/**
 * Makes a page for a message that has pictures but no HTML, since pictures can only be shown
 * within one. With the text "Hi" and one picture, the frame holds "Hi" and the picture below it,
 * because nothing in the text names a place for it. Escaping keeps a "<" in the mail from opening
 * a tag, and `pre-wrap` keeps the line breaks while long lines still wrap.
 */
const pageOf = (text: string) =>
  `<pre style="font: inherit; white-space: pre-wrap">${escapeHtmlText(text)}</pre>`;
