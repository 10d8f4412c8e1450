import { useEffect, useRef, useState } from "react";
import { wait } from "../../lib/wait.ts";
import { currentThemeBase, onThemeChange } from "../theme/theme.ts";
import { useStored } from "../useStored.ts";
import { type HighlightScheme, heldHighlight, highlightOnce, holdHighlight } from "./highlightCode.ts";

export interface Highlighted {
  code: string;
  /** The HTML of each line. */
  lines: string[];
}

const readScheme = (): HighlightScheme => (currentThemeBase() === "light" ? "light" : "dark");

/** Characters for which the next question waits a millisecond: the longer the code, the dearer each answer. */
const CHARACTERS_PER_MS = 500;

/** What is known of the code by now, which may be its beginning only. */
export function useHighlight(code: string, lang: string): Highlighted | null {
  const scheme = useStored(onThemeChange, readScheme);
  const [highlighted, setHighlighted] = useState<Highlighted | null>(() => {
    const lines = heldHighlight(code, lang, scheme);
    return lines ? { code, lines } : null;
  });
  const wanted = useRef({ code, lang, scheme });
  const busy = useRef(false);
  const mounted = useRef(false);
  useEffect(() => {
    mounted.current = true;
    return () => {
      mounted.current = false;
    };
  }, []);

  useEffect(() => {
    wanted.current = { code, lang, scheme };
    // One question at a time: while code streams in, the next one takes all that came meanwhile.
    const follow = async () => {
      busy.current = true;
      while (mounted.current) {
        const asked = wanted.current;
        const known = heldHighlight(asked.code, asked.lang, asked.scheme);
        const lines = known ?? (await highlightOnce(asked.code, asked.lang, asked.scheme));
        if (lines) setHighlighted({ code: asked.code, lines });
        if (wanted.current === asked) {
          if (lines && !known) holdHighlight(asked.code, asked.lang, asked.scheme, lines);
          break;
        }
        await wait(asked.code.length / CHARACTERS_PER_MS);
      }
      busy.current = false;
    };
    if (!busy.current) void follow();
  }, [code, lang, scheme]);
  return highlighted;
}
