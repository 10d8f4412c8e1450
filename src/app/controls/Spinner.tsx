import "./spinner.css";

/** Without a label it is an ornament beside a text that says what is under way. */
export function Spinner({ size = 16, label }: { size?: number; label?: string }) {
  const style = { width: size, height: size };
  return label ? (
    <span className="spinner" style={style} role="status" aria-label={label} />
  ) : (
    <span className="spinner" style={style} aria-hidden="true" />
  );
}
