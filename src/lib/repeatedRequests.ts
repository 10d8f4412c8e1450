/** Names a change, so that the control plane knows it when it is sent again. */
export const REPEAT_HEADER = "idempotency-key";
