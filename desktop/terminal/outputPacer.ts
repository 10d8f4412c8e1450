/** With more than this many characters waiting, the source has to stop. */
const HIGH_WATER = 256 * 1024;

export interface OutputPacer {
  push(text: string): void;
  /** Resolves when everything pushed has been taken. */
  drained(): Promise<void>;
}

/**
 * One delivery at a time: a lone keystroke's echo goes out at once, and a flood gathers into large pieces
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
      const text = waiting;
      waiting = "";
      if (isPaused) {
        isPaused = false;
        source.resume();
      }
      await deliver(text).catch(() => undefined);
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
