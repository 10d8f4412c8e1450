import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { isFocusLost } from "../../../app/lostFocus.ts";

export interface MessageTool {
  /** Stays the same while what is shown changes. */
  id: string;
  text: string;
  label?: string;
  isOpen?: boolean;
  run(): void;
}

const ARROWS: Record<string, number> = { ArrowRight: 1, ArrowLeft: -1 };

/** Each message is one stop of the Tab key; the arrows lead through what can be done with it. */
export function MessageTools({ tools }: { tools: readonly MessageTool[] }) {
  const bar = useRef<HTMLDivElement>(null);
  const wasPressedByKey = useRef(false);
  const [chosen, setChosen] = useState("");
  const stop = Math.max(
    0,
    tools.findIndex(({ id }) => id === chosen),
  );

  useEffect(() => {
    // The pressed tool may have done its work for good, and gone with the focus.
    if (!wasPressedByKey.current || !isFocusLost()) return;
    wasPressedByKey.current = false;
    const next = bar.current?.children[stop] ?? bar.current?.closest("[tabindex]");
    (next as HTMLElement | null)?.focus({ preventScroll: true });
  });

  const walk = (event: KeyboardEvent) => {
    const step = ARROWS[event.key];
    if (!step) return;
    event.preventDefault();
    const next = bar.current?.children[(stop + step + tools.length) % tools.length];
    (next as HTMLElement | undefined)?.focus();
  };

  return (
    <div ref={bar} className="spaces-tools" role="toolbar" aria-label="Message" onKeyDown={walk}>
      {tools.map(({ id, text, label, isOpen, run }, index) => (
        <button
          key={id}
          type="button"
          tabIndex={index === stop ? 0 : -1}
          className="spaces-tool"
          aria-label={label}
          aria-expanded={isOpen}
          onFocus={() => setChosen(id)}
          onBlur={() => {
            wasPressedByKey.current = false;
          }}
          onClick={({ detail }) => {
            wasPressedByKey.current = detail === 0;
            run();
          }}
        >
          {text}
        </button>
      ))}
    </div>
  );
}
