/** The shell's bridge puts the name of the failed call before the shell's own words. */
const CALL_PREFIX = /^Error invoking remote method '[^']*': (?:Error: )*/;

/** What a caught value says, as people may read it. */
export const messageOf = (error: unknown): string =>
  (error instanceof Error ? error.message : String(error)).replace(CALL_PREFIX, "");
