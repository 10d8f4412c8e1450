import { readNumber } from "../../lib/format/readNumber.ts";

/** A price as somebody types it, in US dollars. null: none is given. */
export const priceIn = (text: string): number | null =>
  text.trim() ? (readNumber(text) ?? Number.NaN) : null;

export const isPrice = (price: number | null): boolean => price === null || price >= 0;
