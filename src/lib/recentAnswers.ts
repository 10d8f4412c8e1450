/** Answers by key that are good for a moment. Callers that ask at the same time share one. */
export interface RecentAnswers<T> {
  get(key: string): Promise<T>;
  forget(): void;
}

export function rememberFor<T>(ms: number, ask: (key: string) => Promise<T>): RecentAnswers<T> {
  const recent = new Map<string, { since: number; answer: Promise<T> }>();
  return {
    get(key) {
      const known = recent.get(key);
      if (known && Date.now() - known.since < ms) return known.answer;
      const answer = ask(key);
      recent.set(key, { since: Date.now(), answer });
      answer.catch(() => recent.delete(key));
      return answer;
    },
    forget: () => recent.clear(),
  };
}

/** Who asks while the answer is on its way gets the same one, unless `forget` was called since it began. */
export function shareRunning<T>(ask: (key: string) => Promise<T>): RecentAnswers<T> {
  const running = new Map<string, Promise<T>>();
  return {
    get(key) {
      const known = running.get(key);
      if (known) return known;
      const answer = ask(key).finally(() => {
        if (running.get(key) === answer) running.delete(key);
      });
      running.set(key, answer);
      return answer;
    },
    forget: () => running.clear(),
  };
}
