import { memo } from "react";
import { DIFF_LINE_PREFIX, parseDiffRows } from "./diffText.ts";
import "./unifiedDiffView.css";

/** A change line by line, with the line numbers of both sides. */
export const UnifiedDiffView = memo(({ unified }: { unified: string }) => (
  <div className="udiff">
    <table aria-label="diff">
      <tbody>
        {parseDiffRows(unified.replace(/\n$/, "")).map(({ kind, text, oldNo, newNo }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a line is known by its place
          <tr key={index} className={`udiff-row udiff-${kind}`}>
            <td className="udiff-no">{oldNo}</td>
            <td className="udiff-no">{newNo}</td>
            <td className="udiff-sign">{DIFF_LINE_PREFIX[kind]}</td>
            <td className="udiff-text">{text || "\u00a0"}</td>
          </tr>
        ))}
      </tbody>
    </table>
  </div>
));
