/*
 * Leads the user through the questions of one request and sends the answers in a single decision.
 * Progress lives in a draft stored under the card's id, not in the component, so it outlasts an
 * unmount and answerShown can read and advance it from outside. Picking an option or submitting
 * text goes through answerShown, which moves to the next question or, after the last, returns the
 * full list for resolveCard. A settled card lists each question's outcome instead.
 */
import { useEffect } from "react";
import { answerText } from "../../agents/session/answerText.ts";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { Codicon } from "../../app/icons/Codicon.tsx";
import { showError } from "../../app/notices/notices.ts";
import { useAction } from "../../app/useAction.ts";
import { useDraft } from "../../app/useDraft.ts";
import type { QuestionAnswer } from "../../lib/sessionEvents.ts";
import { setDraft as endDraft } from "../../services/drafts.ts";
import type { QuestionCard as Card } from "../rows/types.ts";
import { useThreadActions } from "../state/threadActions.ts";
import { answerShown, answersOf, NO_ANSWERS } from "./questionDraft.ts";

/** One or several questions, one shown at a time; all answers are sent together. */
export function QuestionCard({ card }: { card: Card }) {
  const { id, prompts, answers = [], expired } = card;
  // An expired card counts as settled too: it can't be answered any more, and its draft is dropped
  // like that of an answered one.
  const answered = card.answered || expired === true;
  const { check, resolveCard } = useThreadActions();
  const { busy, run } = useAction();
  // The key has to be the one that answerShown uses, since both work on the same draft. Without a
  // draft the card starts at the first question with nothing picked or typed.
  const [{ index, picks, texts }, setDraft] = useDraft(answersOf(id), NO_ANSWERS);
  // The draft is ended only once the card is settled, not when the answers are sent. If sending
  // fails, picks and texts are still there for another try.
  useEffect(() => {
    if (answered) endDraft(answersOf(id), undefined);
  }, [answered, id]);
  const typed = texts[index] ?? "";
  // Paging changes only the index, so answers already given and text already typed stay with their
  // questions.
  const showQuestion = (index: number) => setDraft((draft) => ({ ...draft, index }));
  const prompt = prompts[index];
  // Covers a card without prompts and an index beyond the last one. It comes after the hooks so
  // that their order stays the same.
  if (!prompt) return null;

  const isLast = index === prompts.length - 1;
  const answer = (pick: QuestionAnswer) => {
    // Null until the last question is answered. With three questions, the first two calls only
    // store the pick and move on, and the third returns all three answers.
    const all = answerShown(card, pick);
    if (all) void resolveCard(id, { kind: "question", answers: all });
  };
  const sendTyped = () => {
    const custom = typed.trim();
    // Blank text is ignored. The text has to pass check before it counts; if check rejects, the
    // error is shown and the question stays where it is. A choice of -1 marks an answer that is no
    // option, and run keeps the button disabled meanwhile.
    if (custom) void run(() => check(custom).then(() => answer({ choice: -1, custom }), showError));
  };
  return (
    <section className={`request-card ${answered ? "is-settled" : ""}`} aria-label={prompt.question}>
      <header className="request-head">
        <Codicon name="question" size={14} />
        {card.agent && <span className="request-agent">{card.agent}</span>}
        <span className="request-title">{prompt.question}</span>
        {prompts.length > 1 && (
          <span className="question-pager">
            <IconButton
              icon="chevron-left"
              label="Previous question"
              disabled={answered || index === 0}
              onClick={() => showQuestion(index - 1)}
            />
            {index + 1}/{prompts.length}
            <IconButton
              icon="chevron-right"
              label="Next question"
              disabled={answered || isLast}
              onClick={() => showQuestion(index + 1)}
            />
          </span>
        )}
      </header>
      {answered ? (
        <ol className="question-answers">
          {prompts.map((asked, i) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: questions never change their place
            <li key={i}>
              {prompts.length > 1 && (
                <span className="question-asked">
                  {i + 1}. {asked.question}
                </span>
              )}
              <span className="question-answer">
                {!expired && <Codicon name="check" size={13} />}
                {expired ? "Not answered" : answerText(asked, answers[i])}
              </span>
            </li>
          ))}
        </ol>
      ) : (
        <>
          <div className="question-options">
            {prompt.options.map(({ label, detail }, choice) => (
              <button
                // biome-ignore lint/suspicious/noArrayIndexKey: an answer names the place of its option
                key={choice}
                type="button"
                className={`question-option ${picks[index]?.choice === choice ? "is-picked" : ""}`}
                data-tip={detail}
                // The second click of a double one would answer the next question.
                onClick={({ detail }) => detail < 2 && answer({ choice })}
              >
                <span className="question-number">{choice + 1}</span>
                {label}
              </button>
            ))}
          </div>
          {prompt.allow_custom !== false && (
            <form
              className="question-custom"
              onSubmit={(event) => {
                // Without this the browser would submit the form itself and reload the page.
                event.preventDefault();
                sendTyped();
              }}
            >
              <input
                value={typed}
                placeholder="Type a custom answer…"
                aria-label="Custom answer"
                onChange={({ target }) =>
                  setDraft((draft) => ({ ...draft, texts: { ...draft.texts, [index]: target.value } }))
                }
              />
              <Button type="submit" disabled={busy || !typed.trim()}>
                {isLast ? "Send" : "Next"}
              </Button>
            </form>
          )}
        </>
      )}
    </section>
  );
}
