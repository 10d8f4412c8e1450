import { messageOf } from "../../lib/messageOf.ts";
import { mayPass } from "./client.ts";

/** A control plane that is started again is back soon. */
export const ASK_AGAIN_MS = 2000;

/**
 * Asks what a page needs once, again and again while nobody answers. `onFailure` hears in words why there is no answer,
 * and null once there is one. Answers how to give up.
 */
export function keepAsking<T>(
  ask: () => Promise<T>,
  onAnswer: (answer: T) => void,
  onFailure: (problem: string | null, reason: unknown) => void,
): () => void {
  let isLeft = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const askNow = () =>
    void ask().then(
      (answer) => {
        if (isLeft) return;
        onFailure(null, null);
        onAnswer(answer);
      },
      (reason: unknown) => {
        if (isLeft) return;
        onFailure(messageOf(reason), reason);
        if (mayPass(reason)) timer = setTimeout(askNow, ASK_AGAIN_MS);
      },
    );
  askNow();
  return () => {
    isLeft = true;
    clearTimeout(timer);
  };
}
