/*
 * Draws the toasts and questions held in the two shared lists, so code outside React can add to
 * them and this redraws. A toast removes itself from its list when its time is up, when it is
 * dismissed or when its action is used. A question is drawn as a form if it has fields and as a
 * row of buttons otherwise, and goes away through its own answer function.
 */
import { useEffect } from "react";
import { Button, IconButton } from "../controls/Button.tsx";
import { Modal } from "../controls/Modal.tsx";
import { Tooltips } from "../controls/Tooltips.tsx";
import { Icon } from "../icons/Icon.tsx";
import { useStored } from "../useStored.ts";
import { tellOfCutTexts } from "./cutTexts.ts";
import { type Question, questions, type Toast, toasts } from "./notices.ts";
import { TextsDialog } from "./TextsDialog.tsx";
import "./notices.css";

/** Mounted once in every window: its toasts, its questions and its tooltips. */
export function WindowNotices() {
  const shown = useStored(toasts.subscribe, toasts.get);
  // Oldest first. Questions are drawn up to and including the first one that sends nothing: for a
  // sending form followed by two plain questions, first is 1 and the slice ends at 2, so the
  // second plain one waits. If all of them send, first is -1 and all are drawn.
  const asked = useStored(questions.subscribe, questions.get);
  // One after the other, but what a form asks while it is sent stands above it.
  const first = asked.findIndex(({ sent }) => !sent);
  // The function it returns serves as the effect's cleanup, so the listener goes when this
  // unmounts.
  useEffect(tellOfCutTexts, []);
  return (
    <>
      <section className="toasts" aria-label="Messages" aria-live="polite">
        {shown.map((toast) => (
          <ToastCard key={toast.id} toast={toast} />
        ))}
      </section>
      {asked
        .slice(0, first < 0 ? asked.length : first + 1)
        .map((question) =>
          question.fields ? (
            <TextsDialog key={question.id} {...question} fields={question.fields} />
          ) : (
            <QuestionDialog key={question.id} question={question} />
          ),
        )}
      <Tooltips />
    </>
  );
}

const ICONS = { info: "info", ok: "circle-check", error: "circle-alert" } as const;

function ToastCard({ toast }: { toast: Toast }) {
  // The default for duration reads kind, so kind has to be taken out before it.
  const { id, text, kind = "info", action, duration = kind === "error" ? 10_000 : 5000 } = toast;
  useEffect(() => {
    if (duration === 0) return;
    const timer = setTimeout(() => toasts.remove(id), duration);
    // Stops the countdown when the toast is dismissed early. As only id and duration are watched,
    // a redraw doesn't start the time over.
    return () => clearTimeout(timer);
  }, [id, duration]);
  return (
    <div className={`toast is-${kind}`}>
      <Icon name={ICONS[kind]} size={15} />
      <div className="toast-text selectable">{text}</div>
      {action && (
        <Button
          onClick={() => {
            // Removed first, so the toast is gone even if the action throws.
            toasts.remove(id);
            action.run();
          }}
        >
          {action.label}
        </Button>
      )}
      <IconButton icon="x" label="Dismiss" size={13} onClick={() => toasts.remove(id)} />
    </div>
  );
}

function QuestionDialog({ question }: { question: Question }) {
  const { title, message, choices, cancelLabel = "Cancel", danger, answer } = question;
  return (
    <Modal
      title={title}
      role="alertdialog"
      width={420}
      onClose={() => answer(null)}
      footer={
        <>
          <Button data-autofocus={danger || undefined} onClick={() => answer(null)}>
            {cancelLabel}
          </Button>
          {choices.map(({ value, label }, index) => {
            // The last choice is the main one: index 2 of three. It gets the initial focus unless
            // the question is marked as danger; then Cancel does, so that a hasty Enter does no
            // harm.
            const isMain = index === choices.length - 1;
            return (
              <Button
                key={label}
                data-autofocus={(isMain && !danger) || undefined}
                variant={isMain ? (danger ? "danger" : "primary") : "secondary"}
                onClick={() => answer(value)}
              >
                {label}
              </Button>
            );
          })}
        </>
      }
    >
      <div className="question-text">{message}</div>
    </Modal>
  );
}
