export interface CompletionToken {
  kind: "slash" | "at" | null;
  /** The word that ends at the caret, its first character included. */
  token: string;
  /** Where it starts in the text. */
  start: number;
}

export const EMPTY_COMPLETION_TOKEN: CompletionToken = { kind: null, token: "", start: 0 };

/** What is being typed at the caret, anywhere in the text. */
export function completionTokenAt(text: string, caret: number): CompletionToken {
  const token = /\S*$/.exec(text.slice(0, caret))?.[0] ?? "";
  const kind = token.startsWith("/") ? "slash" : token.startsWith("@") ? "at" : null;
  return kind ? { kind, token, start: caret - token.length } : { kind, token: "", start: caret };
}
