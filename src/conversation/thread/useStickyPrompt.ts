import { useCallback, useState } from "react";
import { useLatest } from "../../app/popup/dismiss.ts";
import type { ThreadItem } from "../state/threadItems.ts";
import { PROMPT_GAP, type ThreadScroll } from "./useThreadScroll.ts";

/** Height of the bar that lies over the top of the stream. */
const BAR_HEIGHT = 34;

export interface StickyPrompt {
  /** -1 while no prompt has scrolled away. */
  index: number;
  update(): void;
  goTo(prompt: number): void;
}

export function useStickyPrompt(
  items: readonly ThreadItem[],
  { scroller, virtualizer, stopFollowing }: ThreadScroll,
): StickyPrompt {
  const [index, setIndex] = useState(-1);
  const latest = useLatest(items);
  const startOf = useCallback(
    (entry: number) => virtualizer.measurementsCache[entry]?.start ?? 0,
    [virtualizer],
  );

  return {
    index,
    update: useCallback(() => {
      const top = scroller.current?.scrollTop ?? 0;
      // A prompt that was gone to lies right below the bar and counts as the one being read.
      const edge = top + BAR_HEIGHT + PROMPT_GAP + 1;
      const entry = latest.current.findLastIndex(
        ({ kind }, place) => kind === "prompt" && startOf(place) <= edge,
      );
      setIndex(startOf(0) < top ? (latest.current[entry]?.turnIndex ?? -1) : -1);
    }, [scroller, latest, startOf]),
    goTo: useCallback(
      (prompt) => {
        const entry = latest.current.findIndex(
          ({ kind, turnIndex }) => kind === "prompt" && turnIndex === prompt,
        );
        if (entry === -1) return;
        stopFollowing();
        const offset = () => startOf(entry) - BAR_HEIGHT - PROMPT_GAP;
        virtualizer.scrollToOffset(offset(), {
          // What lies between had only been guessed.
          onSettled: () => virtualizer.scrollToOffset(offset()),
        });
      },
      [latest, startOf, stopFollowing, virtualizer],
    ),
  };
}
