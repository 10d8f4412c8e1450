/*
 * Draws a conversation with VARO: the questions so far with their answers, then a form for the
 * next one. useVaroAsk holds the exchanges and streams an answer into the last of them, so the
 * list redraws piece by piece and the view scrolls along. An Exchange gets callbacks bound to its
 * place in the list, so a clicked citation or a decided action comes back with the right index.
 * One question runs at a time: while `busy` is true the field and the button are disabled and
 * submit does nothing.
 */
import { type KeyboardEvent, type RefObject, useEffect, useRef, useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { TextArea } from "../../../app/controls/TextField.tsx";
import { isFocusLost } from "../../../app/lostFocus.ts";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useDraft } from "../../../app/useDraft.ts";
import { openTarget } from "../../../services/targets.ts";
import { ProposedActionCard } from "./ProposedActionCard.tsx";
import { useVaroAsk, type VaroExchange } from "./useVaroAsk.ts";
import { VaroAnswerText } from "./VaroAnswerText.tsx";
import "./askView.css";

/**
 * Offered only while there are no exchanges. A click hands the question straight to ask, so text
 * already typed in the field stays there.
 */
const EXAMPLE_QUESTIONS = [
  "What is our refund policy?",
  "Summarise the latest board update",
  "Who owns vendor onboarding?",
];
const MAX_QUESTION = 2000;

interface AskViewProps {
  answersHere(): Promise<boolean>;
  /** What the answers come from, while there are none. */
  hint: string;
  /**
   * Created by the caller and attached to the text area here, so both sides can move the focus to
   * it.
   */
  field: RefObject<HTMLTextAreaElement | null>;
}

export function AskView({ answersHere, hint, field }: AskViewProps) {
  const { exchanges, busy, ask, askAgain, setAction } = useVaroAsk(answersHere);
  const [text, setText] = useDraft("question to VARO", "");
  // Key of the citation clicked last, made of the exchange's index and the source number: source 2
  // of the first exchange is "0:2". The number alone would not do, because sources belong to one
  // exchange and the same number can occur in several.
  const [cited, setCited] = useState("");
  const end = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: follows what is written
  useEffect(() => void end.current?.scrollIntoView({ block: "nearest" }), [exchanges]);
  // Holds `busy` as of the last effect run, so the focus moves only on the step from busy to idle
  // and not on the first render.
  const wasBusy = useRef(false);
  useEffect(() => {
    // The field could not keep the focus while it was disabled.
    if (wasBusy.current && !busy && isFocusLost()) field.current?.focus();
    wasBusy.current = busy;
  }, [busy, field]);

  const submit = () => {
    // Enter in the field reaches this without passing the button, so the button's disabled state
    // is not enough to stop a blank question.
    if (!text.trim() || busy) return;
    // Clears the draft first; `text` is still the value of this render, so ask gets the whole
    // question.
    setText("");
    void ask(text);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Shift+Enter keeps its normal effect and adds a line; a plain Enter sends.
    if (event.key !== "Enter" || event.shiftKey) return;
    // Otherwise the same Enter would also put a line break into the field.
    event.preventDefault();
    submit();
  };
  return (
    <section className="varo-ask" aria-label="Ask VARO">
      <div className="varo-exchanges" aria-live="polite">
        {exchanges.length === 0 && (
          <div className="varo-examples">
            <h3>Try asking</h3>
            {EXAMPLE_QUESTIONS.map((question) => (
              <Button key={question} onClick={() => void ask(question)}>
                {question}
              </Button>
            ))}
            <p className="suite-hint">{hint}</p>
          </div>
        )}
        {exchanges.map((exchange, index) => (
          <Exchange
            // biome-ignore lint/suspicious/noArrayIndexKey: questions only come at the end
            key={index}
            exchange={exchange}
            isWritten={busy && index === exchanges.length - 1}
            cited={exchange.sources.find(({ n }) => cited === `${index}:${n}`)?.n}
            onCite={(n) => setCited(`${index}:${n}`)}
            onAction={(action) => setAction(index, action)}
            onAskAgain={index === exchanges.length - 1 ? () => void askAgain() : undefined}
          />
        ))}
        <div ref={end} />
      </div>
      <form
        className="varo-composer"
        onSubmit={(event) => {
          event.preventDefault();
          submit();
        }}
      >
        <TextArea
          ref={field}
          autoFocus
          aria-label="Ask VARO"
          placeholder="Ask VARO…"
          rows={2}
          maxLength={MAX_QUESTION}
          disabled={busy}
          value={text}
          onChange={({ target }) => setText(target.value)}
          onKeyDown={onKeyDown}
        />
        <Button type="submit" variant="primary" icon="arrow-up" disabled={busy || !text.trim()}>
          Ask
        </Button>
      </form>
    </section>
  );
}

interface ExchangeProps {
  exchange: VaroExchange;
  isWritten: boolean;
  /** The source that was asked for last. */
  cited: number | undefined;
  onCite(n: number): void;
  onAction(action: NonNullable<VaroExchange["action"]>): void;
  /**
   * Given only to the last exchange, because asking again replaces the end of the list.
   */
  onAskAgain: (() => void) | undefined;
}

/**
 * An error can arrive after part of an answer: then both are shown, and Ask again is offered only
 * when there is no answer text. The searching hint comes back if a started answer is emptied
 * again.
 */
function Exchange({ exchange, isWritten, cited, onCite, onAction, onAskAgain }: ExchangeProps) {
  const { question, answer, action, error, sources } = exchange;
  return (
    <article className="varo-exchange" aria-busy={isWritten}>
      <p className="varo-question selectable">{question}</p>
      {answer && <VaroAnswerText exchange={exchange} onCite={onCite} />}
      {!answer && !error && <p className="suite-hint">Searching your workspace…</p>}
      {action && <ProposedActionCard action={action} onChange={onAction} />}
      <SuiteError text={error ?? null} />
      {error && !answer && onAskAgain && <Button onClick={onAskAgain}>Ask again</Button>}
      {sources.length > 0 && (
        <ol className="varo-sources" aria-label="Sources">
          {sources.map(({ n, title, snippet, target }) => (
            <li key={n} className="selectable" aria-current={n === cited || undefined}>
              {target ? (
                <button type="button" onClick={() => openTarget(target)}>
                  {n}. {title}
                </button>
              ) : (
                <strong>
                  {n}. {title}
                </strong>
              )}
              <small>{snippet}</small>
            </li>
          ))}
        </ol>
      )}
    </article>
  );
}
