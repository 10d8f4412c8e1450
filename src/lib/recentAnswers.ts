import { onceMore } from "./onceMore.ts";

/** Answers by key that are good for a moment. Callers that ask at the same time share one. */
export interface RecentAnswers<T> {
  get(key: string): Promise<T>;
  /** What was asked until now may not be true any more: whoever asks next gets an answer to a later question. */
  forget(): void;
}

interface Question<T> {
  ask(): Promise<T>;
  /** Answers on their way: one, and the next. */
  open: Set<Promise<T>>;
  /** Undefined when it was forgotten. */
  answer?: Promise<T> | undefined;
  since: number;
}

/** However often it is forgotten, each question is on its way once, and waits once to be asked again. */
export function rememberFor<T>(ms: number, ask: (key: string) => Promise<T>): RecentAnswers<T> {
  const questions = new Map<string, Question<T>>();
  const isGood = ({ answer, open, since }: Question<T>) =>
    answer !== undefined && (open.has(answer) || Date.now() - since < ms);
  return {
    get(key) {
      const question = questions.get(key) ?? { ask: onceMore(() => ask(key)), open: new Set(), since: 0 };
      if (question.answer && isGood(question)) return question.answer;
      const answer = question.ask();
      Object.assign(question, { answer, since: Date.now() });
      question.open.add(answer);
      questions.set(key, question);
      const end = () => {
        question.open.delete(answer);
        if (question.open.size === 0 && !isGood(question)) questions.delete(key);
      };
      answer.then(end, () => {
        if (question.answer === answer) question.answer = undefined;
        end();
      });
      return answer;
    },
    forget() {
      for (const [key, question] of questions)
        if (question.open.size > 0) question.answer = undefined;
        else questions.delete(key);
    },
  };
}

/** Who asks while the answer is on its way gets the same one, unless `forget` was called since it began. */
export const shareRunning = <T>(ask: (key: string) => Promise<T>): RecentAnswers<T> => rememberFor(0, ask);
