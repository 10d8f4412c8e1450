/*
 * Renders an answer as running text in which each citation mark is a button that reports its
 * source number.
 */
import { withoutEmphasis } from "../../../lib/modelText.ts";
import { splitCitations } from "./citations.ts";
import type { VaroExchange } from "./useVaroAsk.ts";

interface VaroAnswerTextProps {
  exchange: VaroExchange;
  onCite(n: number): void;
}

/**
 * The whole answer is split anew on each render, so a mark that arrives in two pieces, "[1" and
 * then "]", is plain text first and becomes a button once complete.
 */
export const VaroAnswerText = ({ exchange: { answer, sources }, onCite }: VaroAnswerTextProps) => (
  <p className="varo-answer selectable">
    {splitCitations(withoutEmphasis(answer)).map((part, index) =>
      "text" in part ? (
        part.text
      ) : (
        <button
          // biome-ignore lint/suspicious/noArrayIndexKey: a text only grows at its end
          key={index}
          type="button"
          className="varo-cite"
          aria-label={`Source ${part.cite}`}
          data-tip={sources.find(({ n }) => n === part.cite)?.title}
          onClick={() => onCite(part.cite)}
        >
          {part.cite}
        </button>
      ),
    )}
  </p>
);
