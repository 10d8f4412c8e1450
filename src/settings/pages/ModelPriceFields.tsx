/*
 * Turns a model's price into editable texts and back, and renders the fields for them. The texts
 * belong to the parent: each edit sends up a full new set, so a half-typed number survives as it
 * is. Parsing happens apart from that, for the error under a field, for the check before saving
 * and for the final price.
 */
import { TextField } from "../../app/controls/TextField.tsx";
import type { Price } from "../../lib/modelChat/usage.ts";
import { isPrice, priceIn } from "./priceText.ts";

/** The prices as they are typed. */
export type PriceTexts = Record<"input_per_m" | "cached_per_m" | "output_per_m", string>;

/**
 * The order counts: readPrice takes its three values by position, so a row moved here must be
 * moved there too.
 */
const FIELDS = [
  ["input_per_m", "Read"],
  ["cached_per_m", "Read again (cached)"],
  ["output_per_m", "Written"],
] as const;

/**
 * Only a missing price becomes an empty text; a price of 0 is shown as "0".
 */
export const priceTexts = (price: Price | undefined): PriceTexts => ({
  input_per_m: String(price?.input_per_m ?? ""),
  cached_per_m: String(price?.cached_per_m ?? ""),
  output_per_m: String(price?.output_per_m ?? ""),
});

/** null: nobody has said what the model costs. */
export function readPrice(texts: PriceTexts): Price | null {
  const [input, cached, output] = FIELDS.map(([name]) => priceIn(texts[name])) as (number | null)[];
  // A cached price alone doesn't make a price. If input parses to 3 and the other two are null,
  // the result has input 3 and output 0, and no `cached_per_m` at all.
  if (input == null && output == null) return null;
  return {
    input_per_m: input ?? 0,
    output_per_m: output ?? 0,
    ...(cached != null && { cached_per_m: cached }),
  };
}

/**
 * Covers the cached price too, so one bad text among the three is enough for false.
 */
export const arePrices = (texts: PriceTexts): boolean =>
  FIELDS.every(([name]) => isPrice(priceIn(texts[name])));

interface ModelPriceFieldsProps {
  texts: PriceTexts;
  onChange(texts: PriceTexts): void;
}

/** Without a price, no spending limit can hold. */
export const ModelPriceFields = ({ texts, onChange }: ModelPriceFieldsProps) => (
  <fieldset className="model-prices">
    <legend>US dollars per million tokens, for budgets and spending limits</legend>
    {FIELDS.map(([name, label]) => (
      <TextField
        key={name}
        label={label}
        inputMode="decimal"
        placeholder={name === "cached_per_m" ? "As all that is read" : "Not counted"}
        error={isPrice(priceIn(texts[name])) ? undefined : "Enter a number."}
        value={texts[name]}
        onChange={({ target }) => onChange({ ...texts, [name]: target.value })}
      />
    ))}
  </fieldset>
);
