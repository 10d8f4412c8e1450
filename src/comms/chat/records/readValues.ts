/** Values from outside: what isn't of the expected kind reads as empty. */
export type Fields = Record<string, unknown>;

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
export const textOf = (value: unknown, maxLength = Number.POSITIVE_INFINITY): string =>
  typeof value === "string" ? value.slice(0, maxLength) : "";
/**
 * Empty strings drop out as well: ["a", 5, ""] reads as ["a"].
 */
export const textsOf = (value: unknown): string[] =>
  listOf(value)
    .map((item) => textOf(item))
    .filter(Boolean);
export const isFiniteNumber = (value: unknown): value is number =>
  typeof value === "number" && Number.isFinite(value);
/**
 * Zero counts as no time: 0, like NaN, a string or a missing field, gives the present moment.
 */
export const timeOf = (value: unknown): number => (isFiniteNumber(value) && value) || Date.now();
