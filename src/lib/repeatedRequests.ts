/** Names a change, so that the control plane knows it when it is sent again. */
export const REPEAT_HEADER = "idempotency-key";
/** How long both sides remember one whose answer may have got lost. */
export const REPEATED_FOR_MS = 10 * 60_000;
