/*
 * Puts a question about the monthly limit on screen whenever the cloud service asks for one, and
 * settles the promise it returned with whether the run may go ahead. The outer component holds the
 * one open question; the dialog saves a limit or an acknowledgement and then answers. At most one
 * question is pending, as a newer one turns down the one before.
 */
import { useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { useAction } from "../../app/useAction.ts";
import { readNumber } from "../../lib/format/readNumber.ts";
import {
  acknowledgeSpendLimit,
  setCloudSpendLimit,
  setSpendLimitPrompt,
} from "../../services/cloudRuns/index.ts";
import "./cloudSpendLimitModal.css";

const CLOUD_LIMIT_PRESETS = [20, 50, 100, 250];

type Answer = (mayRun: boolean) => void;

/** Asks what cloud runs may cost, before the first one of a workspace. Mounted once in the window. */
export function CloudSpendLimitModal() {
  const [question, setQuestion] = useState<{ id: number; answer: Answer } | null>(null);
  useEffect(() => {
    let count = 0;
    let pending: Answer | null = null;
    return setSpendLimitPrompt(() => {
      // Whoever waited on the earlier question gets false, as its dialog is about to be replaced
      // and could no longer answer.
      pending?.(false);
      count += 1;
      const id = count;
      return new Promise((resolve) => {
        const answer: Answer = (mayRun) => {
          resolve(mayRun);
          // Closes the dialog only if it still shows this question. A late answer to question 1,
          // say from a save that was still running, must not take question 2 off the screen.
          setQuestion((now) => (now?.id === id ? null : now));
          if (pending === answer) pending = null;
        };
        pending = answer;
        setQuestion({ id, answer });
      });
    });
  }, []);
  // The key gives each question a fresh dialog, so typed text and errors don't carry over.
  return question && <SpendLimitDialog key={question.id} answer={question.answer} />;
}

function SpendLimitDialog({ answer }: { answer: Answer }) {
  const [text, setText] = useState("50");
  const { busy, error, run } = useAction();
  // Text that can't be read as a number counts as 0, which isn't valid and disables the primary
  // button.
  const amount = readNumber(text, false) ?? 0;
  const isValid = amount > 0;
  // Null stands for no limit. The answer follows the save, so a failed save leaves the question
  // open and the run waiting.
  const save = (limit: number | null) =>
    run(async () => {
      await setCloudSpendLimit(limit);
      answer(true);
    });
  return (
    <Modal
      title="Set a monthly cloud limit"
      name="Set a monthly cloud spend limit"
      icon="cloud"
      width={560}
      held
      onClose={() => {
        // While a save is running, closing does nothing; otherwise the run could be refused just
        // as its limit is being stored.
        if (!busy) answer(false);
      }}
      footer={
        <>
          <Button variant="quiet" disabled={busy} onClick={() => answer(false)}>
            Not now
          </Button>
          <Button
            variant="quiet"
            disabled={busy}
            onClick={() => {
              // Lets the run go ahead without setting any limit, whatever the field holds.
              acknowledgeSpendLimit();
              answer(true);
            }}
          >
            Don't ask again
          </Button>
          <Button disabled={busy} onClick={() => void save(null)}>
            Run with no limit
          </Button>
          <Button variant="primary" disabled={busy || !isValid} onClick={() => void save(amount)}>
            {busy ? "Saving…" : `Set $${isValid ? amount : "…"} limit and run`}
          </Button>
        </>
      }
    >
      <div className="spend-limit">
        <p>
          Cloud runs are included in your plan — the sandbox itself costs nothing extra. You are billed only
          for the model tokens a run uses, at API pricing, from the same usage pool as everything else. A
          larger context window uses more tokens, so pick a ceiling before the first run.
        </p>
        <TextField
          label="Monthly limit ($)"
          inputMode="decimal"
          value={text}
          disabled={busy}
          error={error}
          onChange={({ target }) => setText(target.value)}
        />
        <div className="spend-limit-presets">
          {CLOUD_LIMIT_PRESETS.map((preset) => (
            <Button key={preset} disabled={busy} onClick={() => setText(String(preset))}>
              ${preset}
            </Button>
          ))}
        </div>
      </div>
    </Modal>
  );
}
