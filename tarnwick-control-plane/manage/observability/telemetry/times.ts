export const MINUTE = 60_000;

/** Clocks differ a little. */
const AHEAD = 2 * MINUTE;

export const since = (minutes: number): number => Date.now() - minutes * MINUTE;
/** The latest time at which anything can be stored. */
export const latest = (): number => Date.now() + AHEAD;
/** What a sender dates further ahead counts from its arrival: it would stand first and fire alerts for years. */
export const settle = (at: number, now: number): number => (at > now + AHEAD ? now : at);
