/*
 * Shows what an agent thought as a fold whose title tells whether the thought goes on or how long
 * it took. The open state starts from whether the turn is live, and it also decides if the text is
 * split into paragraphs and if the box follows its end. While the thought streams, a small ticking
 * word stands below the text.
 */
import { useEffect, useState } from "react";
import { useOpen } from "../state/keptState.tsx";
import { Disclosure } from "./Disclosure.tsx";
import { useFollowEnd } from "./useFollowEnd.ts";
import "./thinkingBlock.css";

const THINKING_WORDS = ["Thinking", "Analyzing", "Considering", "Evaluating", "Planning"] as const;
const WORD_MS = 2600;

interface Props {
  text: string;
  /** The turn goes on. */
  live: boolean;
  /** The thought goes on. */
  streaming: boolean;
  seconds: number;
}

export function ThinkingBlock({ text, live, streaming, seconds }: Props) {
  const [open, toggle] = useOpen("thought", live);
  // Following needs both: a closed block has no box to scroll, and a finished thought should stay
  // where the reader left it.
  const body = useFollowEnd(streaming && open, text);
  // Zero seconds means that no duration is known, so the title is then just "Thought".
  const title = streaming ? "Thinking…" : seconds > 0 ? `Thought for ${seconds}s` : "Thought";
  // Splits only while open, since the text can be long and grows often. Blank pieces are dropped:
  // "a\n\n\nb" gives two paragraphs, "a" and "b".
  const paragraphs = open ? text.split(/\n{2,}/).filter((paragraph) => paragraph.trim()) : [];
  return (
    <div className="thinking">
      <Disclosure open={open} onClick={toggle} className="thinking-head">
        {title}
      </Disclosure>
      {open && (
        <>
          <div ref={body} className="thinking-body">
            {paragraphs.map((paragraph, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: paragraphs are only ever added behind the others
              <p key={index}>{paragraph}</p>
            ))}
          </div>
          {streaming && <ThinkingWord />}
        </>
      )}
    </div>
  );
}

function ThinkingWord() {
  const [index, setIndex] = useState(0);
  useEffect(() => {
    // Wraps around: after index 4, (4 + 1) % 5 is 0 again. The updater form is needed because the
    // effect runs once and would otherwise keep seeing the first index.
    const timer = setInterval(() => setIndex((last) => (last + 1) % THINKING_WORDS.length), WORD_MS);
    return () => clearInterval(timer);
  }, []);
  return (
    <div className="thinking-word" aria-hidden="true">
      <span className="thread-pulse" />
      {THINKING_WORDS[index]}
    </div>
  );
}
