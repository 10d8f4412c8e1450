/** With more than this many characters waiting, the source has to stop. */
const HIGH_WATER = 256 * 1024;
/** The browser takes larger messages several times slower for each character. */
const MAX_PIECE = 48 * 1024;

export interface OutputPacer {
  push(text: string): void;
  /** Resolves when everything pushed has been taken. */
  drained(): Promise<void>;
}

/**
 * One delivery at a time: a lone keystroke's echo goes out at once, and a flood gathers into larger pieces
 * while the reader is busy.
 */
export function createOutputPacer(
  deliver: (text: string) => Promise<void>,
  source: { pause(): void; resume(): void },
): OutputPacer {
  let waiting = "";
  let isPaused = false;
  let delivery: Promise<void> | null = null;

  async function deliverAll(): Promise<void> {
    while (waiting) {
      const end = pieceEnd(waiting);
      const piece = waiting.slice(0, end);
      waiting = waiting.slice(end);
      if (isPaused && waiting.length <= HIGH_WATER / 2) {
        isPaused = false;
        source.resume();
      }
      await deliver(piece).catch(() => undefined);
    }
    delivery = null;
  }

  return {
    push(text) {
      waiting += text;
      delivery ??= deliverAll();
      if (waiting.length > HIGH_WATER && !isPaused) {
        isPaused = true;
        source.pause();
      }
    },
    drained: async () => {
      await delivery;
    },
  };
}

/** Never between the two halves of a character beyond the first plane. */
export function pieceEnd(text: string): number {
  if (text.length <= MAX_PIECE) return text.length;
  const isHalf = (text.codePointAt(MAX_PIECE - 1) ?? 0) > 0xffff;
  return isHalf ? MAX_PIECE - 1 : MAX_PIECE;
}
