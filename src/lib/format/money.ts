/** "$1,250.00"; with other decimals "$1,250" or "$0.0042". */
export const formatUsd = (amount: number, decimals = 2): string => formatCurrency(amount, "USD", decimals);

/** To make one takes longer than to format a hundred amounts. */
const formats = new Map<string, Intl.NumberFormat>();

/** Whole units: "$1,235", "€980". A code that is no currency follows the amount. */
export function formatCurrency(amount: number, currency = "USD", decimals = 0): string {
  const digits = { minimumFractionDigits: decimals, maximumFractionDigits: decimals };
  const key = `${currency} ${decimals}`;
  try {
    const format =
      formats.get(key) ?? new Intl.NumberFormat("en-US", { style: "currency", currency, ...digits });
    formats.set(key, format);
    return format.format(amount);
  } catch {
    return `${amount.toLocaleString("en-US", digits)} ${currency}`;
  }
}
