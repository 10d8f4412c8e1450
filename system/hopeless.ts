/** Exit code of a service that would only fail again until somebody changes something. */
export const HOPELESS_EXIT = 78;

/** A reason not to start that a further start can't help. */
export class HopelessError extends Error {}
