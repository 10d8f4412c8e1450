export type AnswerPart = { text: string } | { cite: number };

/** "By Friday [2]." becomes a text, the source 2 and the full stop. */
export const splitCitations = (answer: string): AnswerPart[] =>
  answer
    .split(/(\[[1-9]\d?\])/)
    .filter(Boolean)
    .map((part) => (/^\[[1-9]\d?\]$/.test(part) ? { cite: Number(part.slice(1, -1)) } : { text: part }));
