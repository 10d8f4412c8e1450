/** The values inside a delivery, as plain ones. */
export type Whole = number | string | { toNumber(): number } | null | undefined;
export interface AnyValue {
  stringValue?: string | null;
  boolValue?: boolean | null;
  intValue?: Whole;
  doubleValue?: number | null;
  arrayValue?: { values?: AnyValue[] } | null;
  kvlistValue?: { values?: Attribute[] } | null;
  bytesValue?: Uint8Array | null;
}
export interface Attribute {
  key: string;
  value?: AnyValue | null;
}

/**
 * Null and undefined count as 0, a numeric string such as "42" becomes 42, and an object converts
 * itself.
 */
export const toNumber = (value: Whole): number =>
  typeof value === "object" && value ? value.toNumber() : Number(value ?? 0);
/**
 * Nanoseconds to milliseconds with the fraction kept: "1500000" gives 1.5.
 */
export const toMs = (nanoseconds: Whole): number => toNumber(nanoseconds) / 1e6;

/**
 * Lists and key-value lists are unpacked recursively. A field counts as unset when it is null or
 * undefined, so an empty string or false is still an answer.
 */
function plain(value: AnyValue | null | undefined): unknown {
  if (!value) return null;
  if (value.arrayValue) return (value.arrayValue.values ?? []).map(plain);
  if (value.kvlistValue) {
    return Object.fromEntries((value.kvlistValue.values ?? []).map(({ key, value }) => [key, plain(value)]));
  }
  // JSON has no bytes, hence base64. An empty array counts as unset, and the fields below are
  // still tried.
  if (value.bytesValue?.length) return Buffer.from(value.bytesValue).toString("base64");
  return (
    value.stringValue ??
    value.boolValue ??
    value.doubleValue ??
    (value.intValue ? toNumber(value.intValue) : null)
  );
}
/**
 * A string stays as it is, without quotes; true becomes "true", a list becomes JSON, and a missing
 * value becomes an empty text.
 */
export function textOf(value: AnyValue | null | undefined): string {
  const content = plain(value) ?? "";
  return typeof content === "string" ? content : JSON.stringify(content);
}

/** One text for the same attributes, in whatever order they come. */
export const keyOf = (attributes: Attribute[] | null | undefined): string =>
  JSON.stringify((attributes ?? []).map(({ key, value }) => [key, plain(value)]).sort(byText));
const byText = (a: unknown[], b: unknown[]) => (String(a[0]) < String(b[0]) ? -1 : 1);
