import { memo, useEffect, useMemo, useRef, useState } from "react";
import { escapeHtmlText } from "../../app/highlight/escapeHtml.ts";
import {
  dropHighlight,
  type HighlightScheme,
  heldHighlight,
  highlightCodeToLines,
} from "../../app/highlight/highlightCode.ts";
import { currentThemeBase, onThemeChange } from "../../app/theme/theme.ts";
import { useStored } from "../../app/useStored.ts";
import "./highlightedCode.css";

/** Lines that are drawn, and left out while they are off the screen, together. */
const PART_LINES = 100;

export const currentHighlightScheme = (): HighlightScheme =>
  currentThemeBase() === "light" ? "light" : "dark";

/** Code in colours. It may be long and may still be growing: what was coloured stays as it is. */
export function HighlightedCode({ code, lang }: { code: string; lang: string }) {
  const highlighted = useHighlight(code, lang);
  const parts = useMemo(() => splitIntoParts(code, highlighted), [code, highlighted]);
  const isLong = parts.length > 2;
  return (
    <pre className="code-lines">
      <code>
        {parts.map((part, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: parts have no other name than their place
          <CodePart key={index} {...part} isLong={isLong} />
        ))}
      </code>
    </pre>
  );
}

interface Highlighted {
  code: string;
  lang: string;
  scheme: HighlightScheme;
  lines: string[];
}

/** What is known of the code by now, which may be its beginning only. */
function useHighlight(code: string, lang: string): Highlighted | null {
  const scheme = useStored(onThemeChange, currentHighlightScheme);
  const [highlighted, setHighlighted] = useState<Highlighted | null>(() => {
    const lines = heldHighlight(code, lang, scheme);
    return lines ? { code, lang, scheme, lines } : null;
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
      let asked = wanted.current;
      while (mounted.current) {
        asked = wanted.current;
        const lines = await highlightCodeToLines(asked.code, asked.lang, asked.scheme);
        setHighlighted({ ...asked, lines });
        if (wanted.current === asked) break;
        if (wanted.current.code !== asked.code) dropHighlight(asked.code, asked.lang, asked.scheme);
      }
      busy.current = false;
    };
    if (!busy.current) void follow();
  }, [code, lang, scheme]);
  return highlighted;
}

interface Part {
  text: string;
  /** null while there are no colours yet. */
  html: string | null;
  lines: number;
}

function splitIntoParts(code: string, highlighted: Highlighted | null): Part[] {
  const lines = code.split("\n");
  const htmlLines = highlighted && code.startsWith(highlighted.code) ? highlighted.lines : [];
  const grown = highlighted ? code.slice(highlighted.code.length) : "";
  const parts: Part[] = [];
  for (let start = 0; start < lines.length; start += PART_LINES) {
    const end = Math.min(start + PART_LINES, lines.length);
    const text = lines.slice(start, end).join("\n");
    const known = htmlLines.slice(start, end);
    if (known.length === 0) parts.push({ text, html: null, lines: end - start });
    else {
      const isLast = start + known.length === htmlLines.length;
      const added = isLast
        ? grown
            .split("\n")
            .slice(0, end - start - known.length + 1)
            .join("\n")
        : "";
      parts.push({ text, html: known.join("\n") + escapeHtmlText(added), lines: end - start });
    }
  }
  return parts;
}

/** Far from the screen a part of long code is plain text, which costs next to nothing. */
const CodePart = memo(({ text, html, lines, isLong }: Part & { isLong: boolean }) => {
  const element = useRef<HTMLDivElement>(null);
  const [near, setNear] = useState(false);
  useEffect(() => {
    if (!isLong || near || !element.current) return;
    const watcher = new IntersectionObserver(
      (entries) => {
        if (entries.some(({ isIntersecting }) => isIntersecting)) setNear(true);
      },
      { rootMargin: "1000px" },
    );
    watcher.observe(element.current);
    return () => watcher.disconnect();
  }, [isLong, near]);
  const shown = html === null || (isLong && !near) ? escapeHtmlText(text) : html;
  return (
    <div
      ref={element}
      className={isLong ? "code-part is-skipped-afar" : "code-part"}
      style={isLong ? { containIntrinsicHeight: `calc(${lines} * var(--code-line))` } : undefined}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: escaped by the highlighter
      dangerouslySetInnerHTML={{ __html: shown || " " }}
    />
  );
});
