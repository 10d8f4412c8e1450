import { IconButton } from "../../app/controls/Button.tsx";
import "./controls.css";

interface StepperProps {
  /** Of the number, for a screen reader. */
  label: string;
  value: number;
  min: number;
  max: number;
  /** What one press changes. */
  step?: number;
  onChange(value: number): void;
}

/** A small number between two buttons. */
export function Stepper({ label, value, min, max, step = 1, onChange }: StepperProps) {
  const change = (by: number) => onChange(Math.min(max, Math.max(min, value + by)));
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a frame of its own
    <div className="set-stepper" role="group" aria-label={label}>
      <IconButton
        icon="minus"
        size={13}
        label="Decrease"
        disabled={value <= min}
        onClick={() => change(-step)}
      />
      <output aria-live="polite">{value}</output>
      <IconButton
        icon="plus"
        size={13}
        label="Increase"
        disabled={value >= max}
        onClick={() => change(step)}
      />
    </div>
  );
}
