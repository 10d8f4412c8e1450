/*
 * Takes a message from the user, sends it with the app's version, platform and plan, and then
 * swaps the form for a short thank-you that closes itself. The text lives in a draft kept under
 * "feedback", and it is cleared only after sending has succeeded. The action hook supplies the
 * busy state and the error shown at the field.
 */
import { type FormEvent, useEffect, useId, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { TextArea } from "../../app/controls/TextField.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { useLatest } from "../../app/popup/dismiss.ts";
import { useAction } from "../../app/useAction.ts";
import { useDraft } from "../../app/useDraft.ts";
import { buildSettings } from "../../lib/buildSettings.ts";
import { getAccount } from "../../services/account.ts";
import { sendFeedback } from "../../services/controlPlane/feedback.ts";
import "./feedbackModal.css";

const THANKS_MS = 2000;

export function FeedbackModal({ onClose }: { onClose(): void }) {
  // Ties the submit button to the form by id, because the footer is passed to the modal apart from
  // the form.
  const form = useId();
  const [message, setMessage, sendOnce] = useDraft("feedback", "");
  const [isSent, setSent] = useState(false);
  const { busy: isSending, error, run } = useAction();

  // A rejected send skips both steps after it, so the message stays in the field for another try.
  const send = async () => {
    await sendFeedback(message.trim(), {
      app_version: buildSettings.version,
      platform: navigator.platform || "unknown",
      plan: getAccount()?.plan || "free",
    });
    setMessage("");
    setSent(true);
  };
  // Keeps the browser from loading the page anew. The blank check is repeated here because the
  // field's own required rule accepts a message of spaces alone.
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (message.trim()) void run(() => sendOnce(send));
  };
  // Comes after all the hooks: returning before one of them would change their number between
  // renders, which React doesn't allow.
  if (isSent) return <Thanks onClose={onClose} />;
  return (
    <Modal
      title="Send Feedback"
      onClose={onClose}
      footer={
        <>
          <Button disabled={isSending} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" form={form} variant="primary" disabled={isSending || !message.trim()}>
            {isSending ? "Sending…" : "Send Feedback"}
          </Button>
        </>
      }
    >
      <form id={form} className="feedback" onSubmit={submit}>
        <p>
          Share your thoughts, report issues, or suggest improvements. Your feedback helps make Tarnwick
          better.
        </p>
        <TextArea
          label="Message"
          placeholder="Tell us what's on your mind..."
          rows={8}
          required
          disabled={isSending}
          value={message}
          error={error === "" ? "Could not send feedback. Please try again." : error}
          onChange={(event) => setMessage(event.target.value)}
        />
      </form>
    </Modal>
  );
}

/** Goes away by itself. */
function Thanks({ onClose }: { onClose(): void }) {
  // The timer calls whichever onClose is the latest, so a parent that renders again with a new
  // function doesn't start the 2 seconds over.
  const latest = useLatest(onClose);
  useEffect(() => {
    const timer = setTimeout(() => latest.current(), THANKS_MS);
    // Closing by hand first unmounts this and clears the timer, so onClose isn't called a second
    // time.
    return () => clearTimeout(timer);
  }, [latest]);
  return (
    <Modal title="Send Feedback" onClose={onClose}>
      <div className="feedback-thanks" role="status">
        <Icon name="circle-check" size={28} />
        <strong>Thank you for your feedback!</strong>
        <p>We've received your message and will review it shortly.</p>
      </div>
    </Modal>
  );
}
