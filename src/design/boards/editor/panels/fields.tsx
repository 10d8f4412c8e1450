/** Fields of the panel beside the canvas. */
import type { KeyboardEvent } from "react";
import { Button } from "../../../../app/controls/Button.tsx";
import { LiveNumberField } from "../../../../app/controls/NumberField.tsx";
import { useSelected } from "../../../../app/useSelected.ts";
import { isColor } from "../../../../lib/color.ts";
import { useBoardSession } from "../SessionContext.ts";

/** After this the editor's own keys work again, such as the arrows that move the layer. */
export function leaveByKey({ key, currentTarget }: KeyboardEvent<HTMLInputElement | HTMLTextAreaElement>) {
  // Enter leaves only single-line inputs; in a text area it must still start a new line.
  if (key === "Escape" || (key === "Enter" && currentTarget.tagName === "INPUT")) currentTarget.blur();
}

/**
 * Other props are handed to the number field as they are; only value, otherwise and step are
 * adapted.
 */
interface LayerNumberProps {
  label: string;
  value: number | undefined;
  /** Shown for a value that is absent. */
  otherwise?: number;
  step?: number;
  /**
   * When absent, no lower limit is passed on: X and Y may be negative, while gap and padding set
   * 0.
   */
  min?: number;
  disabled?: boolean;
  onChange(value: number): void;
}

/**
 * Only an absent value is replaced, so an opacity of 0 is shown as 0 and not as 1. Without a step,
 * "any" lets fractions be entered.
 */
export const LayerNumber = ({ value, otherwise = 0, step, ...rest }: LayerNumberProps) => (
  <LiveNumberField {...rest} value={value ?? otherwise} step={step ?? "any"} onKeyDown={leaveByKey} />
);

interface ColorPickerProps {
  label: string;
  value: string | undefined;
  /** Shown for what is no colour. */
  otherwise?: string;
  disabled?: boolean;
  onChange(color: string): void;
}

/**
 * A colour input can't show "none" or an absent value, so it needs a real colour to stand in. That
 * one is only displayed; the layer keeps its value until the user picks. Picked colours are passed
 * on in upper case.
 */
export const ColorPicker = ({
  label,
  value,
  otherwise = "#000000",
  disabled,
  onChange,
}: ColorPickerProps) => (
  <input
    disabled={disabled}
    type="color"
    className="board-color"
    aria-label={label}
    value={isColor(value) ? value : otherwise}
    onChange={({ target }) => onChange(target.value.toUpperCase())}
  />
);

/**
 * Offers three ways to a value: the picker, "none", and the brand's colours. The None button
 * counts as pressed for anything that is no colour, an absent value included, and the picker then
 * shows its default black.
 */
export function ColorField({ label, value, disabled, onChange }: ColorPickerProps) {
  const colors = useSelected(useBoardSession().brand, (brand) => brand.colors);
  return (
    <div className="field">
      <span className="field-label">{label}</span>
      <div className="board-colors">
        <ColorPicker label={label} value={value} disabled={disabled} onChange={onChange} />
        <Button
          variant="quiet"
          aria-pressed={!isColor(value)}
          disabled={disabled}
          onClick={() => onChange("none")}
        >
          None
        </Button>
        {colors.map((color) => (
          <button
            key={color}
            type="button"
            className="board-swatch"
            aria-label={`Use ${color}`}
            data-tip={color}
            disabled={disabled}
            style={{ background: color }}
            onClick={() => onChange(color)}
          />
        ))}
      </div>
    </div>
  );
}
