export type AnswerPart = { text: string } | { cite: number };

/** "By Friday [2]." becomes a text, the source 2 and the full stop. */
export const splitCitations = (answer: string): AnswerPart[] =>
  answer
    .split(/(\[\d{1,2}\])/)
    .filter(Boolean)
    .map((part) => (/^\[\d{1,2}\]$/.test(part) ? { cite: Number(part.slice(1, -1)) } : { text: part }));
