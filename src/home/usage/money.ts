export const formatUsd = (amount: number | null | undefined): string =>
  amount === null || amount === undefined ? "∞" : `$${amount.toFixed(2)}`;
