/*
 * Lets the user answer a course's quiz, sends the answers to the cloud and shows the marks it
 * returns. Answers and attempt live together in one draft named after the course: while attempt is
 * null the quiz can be filled in, and once it is set the choices are locked and explained. "Try
 * again" puts the empty draft back.
 */
import { useId } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { RadioField } from "../../../app/controls/CheckField.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useDraft } from "../../../app/useDraft.ts";
import type { CourseAttempt, VaroCourse } from "../../../lib/varo/records.ts";
import { submitCourseAttempt } from "../client.ts";
import { CourseCitations } from "./CourseCitations.tsx";

/**
 * Marks a question without an answer. Options count from 0, so -1 checks none of them, and the
 * submit button stays disabled while one is left: [2, -1] can't be sent.
 */
const NONE = -1;

interface Work {
  /**
   * The position of the chosen option for each question, in the order of the quiz.
   */
  answers: readonly number[];
  attempt: CourseAttempt | null;
}

export function Quiz({ course }: { course: VaroCourse }) {
  const { id, quiz, can_edit, pass_mark, my_score } = course;
  // A quiz of three questions begins as [-1, -1, -1].
  const begin: Work = { answers: quiz.map(() => NONE), attempt: null };
  const [{ answers, attempt }, setWork] = useDraft(`quiz of ${id}`, begin);
  const { busy, error, run } = useAction();
  // Sets the radio names of this quiz apart from others on the page. The index added below gives
  // each question its own group.
  const group = useId();

  // The attempt is stored after the cloud has answered, so a failure leaves the answers as they
  // were, ready to send again. The choices are disabled meanwhile, which keeps them equal to what
  // was sent.
  const submit = () => run(async () => setWork({ answers, attempt: await submitCourseAttempt(id, answers) }));
  return (
    <section className="varo-quiz" aria-label="Quiz">
      <h4>Quiz · pass mark {pass_mark}%</h4>
      {quiz.map(({ question, options, answer }, index) => {
        // Results are matched to questions by position, so both must have the same order.
        const result = attempt?.results[index];
        // After an attempt the right option comes from its result. Before that, only those who may
        // edit the course see it. Undefined equals no position, so no option gets a tick, while an
        // answer of 0 ticks the first.
        const right = result ? result.answer : can_edit ? answer : undefined;
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: the questions of a course stay as they are
          <fieldset key={index}>
            <legend>
              {index + 1}. {question}
            </legend>
            {options.map((option, place) => (
              <RadioField
                key={option}
                name={`${group}-${index}`}
                checked={answers[index] === place}
                disabled={attempt !== null || busy}
                onChange={() => setWork({ answers: answers.with(index, place), attempt })}
              >
                {option}
                {place === right && <b className="varo-right"> ✓</b>}
              </RadioField>
            ))}
            {result && (
              <p>
                <span className={result.correct ? "" : "varo-warning"}>
                  {result.correct ? "Correct." : "Not quite."}
                </span>{" "}
                {result.explain}
                <CourseCitations numbers={result.cites} course={course} />
              </p>
            )}
          </fieldset>
        );
      })}
      <SuiteError text={error} />
      <div className="suite-bar" role="status">
        {attempt ? (
          <>
            <strong>
              {attempt.score}% · {attempt.passed ? "Passed" : "Not passed yet"}
            </strong>
            <Button onClick={() => setWork(begin)}>Try again</Button>
          </>
        ) : (
          <>
            <Button
              variant="primary"
              busy={busy}
              disabled={answers.includes(NONE)}
              onClick={() => void submit()}
            >
              Submit answers
            </Button>
            {my_score !== null && <span className="suite-hint">Your last score: {my_score}%</span>}
          </>
        )}
      </div>
    </section>
  );
}
