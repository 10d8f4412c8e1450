/**
 * Renders a label with its value as a dt and dd pair, so it belongs inside a dl; an empty hint is
 * left out.
 */
interface StatTileProps {
  label: string;
  value: string | number;
  hint?: string;
}

/** One figure. */
export const StatTile = ({ label, value, hint }: StatTileProps) => (
  <div className="run-tile">
    <dt>{label}</dt>
    <dd>
      <strong>{value}</strong>
      {hint && <small>{hint}</small>}
    </dd>
  </div>
);
