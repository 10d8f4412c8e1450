/** Stored in cents, so that sums stay exact. */
export const toCents = (amount: number): number => Math.round(amount * 100);
