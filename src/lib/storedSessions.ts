/** Conversations on the disk, as the shell hands them to the UI, which alone knows what the texts mean. */

/** Between a session's text and each change that was appended to it; no JSON text holds it. */
export const LOG_MARK = "\u001e";

export interface StoredSession {
  /** The name of its file. */
  id: string;
  /** null when it has none that fits the text: then only the text tells. */
  head: string | null;
}

export interface StoredText {
  /** What was appended since it was written stands behind it, each time after a LOG_MARK. */
  text: string;
  /** Names this state of the session's files. */
  stamp: string;
}

export interface SessionNotes {
  head: string;
  /** What the search goes through; left out when it is still the same. */
  words?: string;
  /** Number of the pieces that were sent ahead and stand before `words`. */
  wordPieces?: number;
}

export interface FoundWords {
  id: string;
  /** The searched words that the session holds; at least one. */
  words: string[];
  /** Around the first of them. */
  snippet: string;
}
