/*
 * Draws a labelled range input from 0 to max, with optional texts under its ends; the caller keeps
 * the value and gets each move through onChange as a number.
 */
import type { CSSProperties } from "react";
import "./controls.css";

interface SliderProps {
  label: string;
  value: number;
  max: number;
  onChange(value: number): void;
  /** Texts under the ends. */
  from?: string;
  to?: string;
  /** The colours that the track runs through, where it stands for colours. */
  colors?: string;
}

export function Slider({ label, value, max, onChange, from, to, colors }: SliderProps) {
  // For value 30 and max 120, --filled becomes 25%. A max of 0 would divide by zero, so it has to
  // be positive. The cast is needed because CSSProperties knows no custom properties.
  const style = { "--filled": `${(value / max) * 100}%`, background: colors } as CSSProperties;
  return (
    <div className="set-slider">
      <input
        type="range"
        aria-label={label}
        min={0}
        max={max}
        value={value}
        style={style}
        onChange={(event) => onChange(Number(event.target.value))}
      />
      {(from || to) && (
        <div className="set-slider-ends" aria-hidden="true">
          <span>{from}</span>
          <span>{to}</span>
        </div>
      )}
    </div>
  );
}
