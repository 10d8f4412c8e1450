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
