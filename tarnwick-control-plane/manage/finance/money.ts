/** Stored in cents, so that sums stay exact. */
export const toCents = (amount: number): number => Math.round(amount * 100);

export const formatMoney = (amount: number): string =>
  amount.toLocaleString("en-US", { style: "currency", currency: "USD" });
