/** The shell's bridge puts the name of the failed call before the shell's own words. */
const CALL_PREFIX = /^Error invoking remote method '[^']*': (?:Error: )*/;

/** All that a connection says that failed or was cut off. */
const NO_CONNECTION = /^(?:Failed to fetch|fetch failed|terminated)$/;

/** The end of every sentence about a call that got no answer. */
export const CHECK_CONNECTION = "Check the network connection, then try again.";

/** What a caught value says, as people may read it. */
export const messageOf = (error: unknown): string =>
  (error instanceof Error ? error.message : String(error))
    .replace(CALL_PREFIX, "")
    .replace(NO_CONNECTION, `No answer came. ${CHECK_CONNECTION}`);
