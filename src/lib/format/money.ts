/** "$1,250.00"; with other decimals "$1,250" or "$0.0042". */
export const formatUsd = (amount: number, decimals = 2): string => formatCurrency(amount, "USD", decimals);

/** Whole units: "$1,235", "€980". A code that is no currency follows the amount. */
export function formatCurrency(amount: number, currency = "USD", decimals = 0): string {
  const digits = { minimumFractionDigits: decimals, maximumFractionDigits: decimals };
  try {
    return amount.toLocaleString("en-US", { style: "currency", currency, ...digits });
  } catch {
    return `${amount.toLocaleString("en-US", digits)} ${currency}`;
  }
}
