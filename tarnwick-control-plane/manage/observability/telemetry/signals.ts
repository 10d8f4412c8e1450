/**
 * The signals a delivery can carry, as values and as type.
 */
export const SIGNALS = ["logs", "traces", "metrics"] as const;
export type Signal = (typeof SIGNALS)[number];
