/*
 * Shows the form for one draft and sends it. The words live in the draft store: edits go there
 * through `changeDraft`, and the form draws what it gets back in `open`, so closing the page loses
 * none of them. `useAiReply` writes into that same draft, which is why the text is read-only and
 * Send is disabled while it works. Sending belongs to the store too and goes on after the form is
 * gone; the form reports the outcome to its parent, or by a notice when nobody can see it any
 * more.
 */
import { useEffect, useRef, useState } from "react";
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { TextArea, TextField } from "../../../app/controls/TextField.tsx";
import { showError } from "../../../app/notices/notices.ts";
import type { MailAccount, MailSent } from "../../../lib/bridgeTypes.ts";
import type { MailDraft } from "../backend.ts";
import { formatAddressList } from "../texts.ts";
import { changeDraft, type OpenDraft, sendDraft } from "./drafts.ts";
import { useAiReply } from "./useAiReply.ts";
import "./mailComposer.css";

/**
 * `onSent` names the account that the mail went out with, which can differ from the one stored in
 * the draft.
 */
interface MailComposerProps {
  accounts: readonly MailAccount[];
  open: OpenDraft;
  onClose(): void;
  onSent(account: string, sent: MailSent): void;
}

/** Needs the draft's id as its key. */
export function MailComposer({ accounts, open, onClose, onSent }: MailComposerProps) {
  const { id, draft, source, sending } = open;
  // The account that the draft was begun with may be disconnected.
  const account = accounts.find((other) => other.id === draft.account) ?? accounts[0];
  // Kept in the form alone, so the instruction is gone when the form is, unlike the words of the
  // draft.
  const [instruction, setInstruction] = useState("");
  const reply = useAiReply(open, account);
  // Merges into the draft as the store has it now, not as it was at this render, so two quick
  // changes don't undo each other. The store ignores the change while the draft is being sent.
  const set = (change: Partial<MailDraft>) => changeDraft(id, (now) => ({ ...now, ...change }));
  const firstField = useFirstField(draft);
  const isShown = useIsShown();

  const send = async () => {
    // With no account connected there is nothing to send with, and the draft stays as it is.
    if (!account) return;
    // Passes the account shown in the form. When the draft's own account is disconnected, that is
    // the first of the list, while `draft.account` still holds the old id.
    const sent = await sendDraft(id, account.id);
    // A null answer means that this call sent nothing. If the form is still there, it shows the
    // reason from `open.error`; if the user has gone elsewhere, only a notice can tell them.
    if (sent) onSent(account.id, sent);
    else if (!isShown.current) showError(`“${draft.subject || "Your mail"}” wasn't sent. It waits in Mail.`);
  };
  // A failure of the model hides an older failure to send until the next attempt to write clears
  // it.
  const error = reply.error || open.error;
  return (
    <section className="mail-composer" aria-labelledby="mail-composer-title">
      <header>
        <h2 id="mail-composer-title">{source ? draft.subject : "New message"}</h2>
        <IconButton icon="x" label="Discard" disabled={sending} onClick={onClose} />
      </header>
      <fieldset disabled={sending} ref={firstField}>
        {accounts.length > 1 && (
          <div className="mail-from">
            <span>From</span>
            <Dropdown
              className="is-framed"
              label="From"
              value={account?.id ?? ""}
              groups={[{ options: accounts.map(accountOption) }]}
              onChange={(chosen) => set({ account: chosen })}
            />
          </div>
        )}
        <TextField label="To" value={draft.to} onChange={(event) => set({ to: event.target.value })} />
        <TextField label="Cc" value={draft.cc} onChange={(event) => set({ cc: event.target.value })} />
        <TextField
          label="Subject"
          spellCheck
          value={draft.subject}
          onChange={(event) => set({ subject: event.target.value })}
        />
        <TextArea
          aria-label="Message"
          className="mail-text"
          rows={10}
          readOnly={reply.isWriting}
          value={draft.text}
          onChange={(event) => set({ text: event.target.value })}
        />
        {source && (
          <div className="mail-ai">
            <TextField
              aria-label="How to reply"
              placeholder="How to reply, e.g. accept and suggest Tuesday"
              value={instruction}
              onChange={(event) => setInstruction(event.target.value)}
            />
            {reply.isWriting ? (
              <Button icon="square" onClick={reply.stop}>
                Stop
              </Button>
            ) : (
              <Button
                icon="sparkles"
                data-tip="Writes a reply from this email; you review it before sending"
                onClick={() => void reply.write(instruction)}
              >
                Draft with AI
              </Button>
            )}
          </div>
        )}
      </fieldset>
      {error && (
        <p className="mail-error selectable" role="alert">
          {error}
        </p>
      )}
      <div className="mail-buttons">
        <Button
          variant="primary"
          busy={sending}
          disabled={reply.isWriting || !draft.to.trim()}
          onClick={() => void send()}
        >
          {sending ? "Sending…" : "Send"}
        </Button>
        {reply.bringBack && !sending && (
          <Button variant="quiet" icon="undo" onClick={reply.bringBack}>
            Bring back my text
          </Button>
        )}
        {source && (
          <span className="mail-hint">AI drafts send the email's text to the model you've chosen.</span>
        )}
      </div>
    </section>
  );
}

const accountOption = ({ id, name, email }: MailAccount) => ({
  value: id,
  label: formatAddressList([{ name, address: email }]),
});

/** A reply begins above the quotation, everything else with the recipient. */
function useFirstField({ to }: MailDraft) {
  // Sits on the fieldset, so that the field can be looked up inside it without a ref for each
  // control.
  const fields = useRef<HTMLFieldSetElement>(null);
  // Holds the answer of the first render. If it were worked out each time, the first letter typed
  // into an empty To would turn it to true, and the effect would pull the focus into the message.
  const isAddressed = useRef(to !== "").current;
  useEffect(() => {
    // The lookup takes the first match in document order, so the order of the controls in the form
    // decides which input gets the focus.
    const field = fields.current?.querySelector<HTMLInputElement | HTMLTextAreaElement>(
      isAddressed ? "textarea" : "input",
    );
    // `preventScroll` keeps the page from jumping to the field when the form opens.
    field?.focus({ preventScroll: true });
    // The caret goes to the very start, because a reply's text begins with two line breaks and the
    // quotation follows them.
    field?.setSelectionRange(0, 0);
  }, [isAddressed]);
  return fields;
}

/**
 * A ref and not state, because `send` reads it after an await: a state value would still be the
 * one from the render in which the button was pressed.
 */
function useIsShown() {
  const isShown = useRef(false);
  useEffect(() => {
    // Set in the effect and not just as the initial value, since React's Strict Mode runs setup,
    // cleanup and setup again in development, and the flag must be true after the second setup.
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  return isShown;
}
