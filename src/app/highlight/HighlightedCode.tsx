import { memo, useEffect, useMemo, useRef, useState } from "react";
import { escapeHtmlText } from "../../lib/escapeHtml.ts";
import { type CodePart, growParts, partsOf } from "./codeParts.ts";
import { useHighlight } from "./useHighlight.ts";
import "./highlightedCode.css";

/** Code in colours. It may be long and may still be growing: what was coloured stays as it is. */
export function HighlightedCode({ code, lang }: { code: string; lang: string }) {
  const highlighted = useHighlight(code, lang);
  const known = useMemo(() => highlighted && partsOf(highlighted.code, highlighted.lines), [highlighted]);
  const parts = useMemo(
    () =>
      highlighted && known && code.startsWith(highlighted.code)
        ? growParts(known, code.slice(highlighted.code.length))
        : partsOf(code),
    [code, highlighted, known],
  );
  const isLong = parts.length > 2;
  return (
    <pre className="code-lines">
      <code>
        {parts.map((part, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: parts have no other name than their place
          <CodePartView key={index} {...part} isLong={isLong} />
        ))}
      </code>
    </pre>
  );
}

/**
 * A part of long code gets its colours when it comes near the screen. Those that it has it keeps, for a
 * selection would end where the page changes.
 */
const CodePartView = memo(({ text, html, lines, isLong }: CodePart & { isLong: boolean }) => {
  const element = useRef<HTMLDivElement>(null);
  const [near, setNear] = useState(false);
  const drawn = useRef({ text: "", html: "" });
  useEffect(() => {
    if (!isLong || !element.current) return;
    const watcher = new IntersectionObserver((entries) => setNear(entries.at(-1)?.isIntersecting ?? false), {
      rootMargin: "1000px",
    });
    watcher.observe(element.current);
    return () => watcher.disconnect();
  }, [isLong]);
  if (html !== null && (near || !isLong)) drawn.current = { text, html };
  else if (drawn.current.text !== text) drawn.current = { text, html: escapeHtmlText(text) };
  const shown = drawn.current.html;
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
