/*
 * Draws a labelled figure with an optional hint below it.
 */
import "./statTile.css";

interface StatTileProps {
  label: string;
  value: string | number;
  hint?: string;
  /**
   * Becomes the class `is-ok` or `is-fail`; without it, neither is set.
   */
  tone?: "ok" | "fail";
}

/** One figure, in a `dl.stat-tiles`. */
export const StatTile = ({ label, value, hint, tone }: StatTileProps) => (
  <div className={`stat-tile ${tone ? `is-${tone}` : ""}`}>
    <dt>{label}</dt>
    <dd>
      <strong>{value}</strong>
      {hint && <small>{hint}</small>}
    </dd>
  </div>
);
