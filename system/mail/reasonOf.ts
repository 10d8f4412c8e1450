/** What the libraries say when a port's encryption isn't as the account has it. */
const ENCRYPTION = new Map([
  [
    "wrong version number",
    "this port begins without encryption. Untick TLS for it: the connection is encrypted right after.",
  ],
  [
    "Greeting never received",
    "the server said nothing. If this port begins with encryption, tick TLS for it.",
  ],
]);

/**
 * The IMAP client only says "Command failed" and keeps the server's own words beside it. A failed encryption has its
 * reason beside a message with places in the library's sources.
 */
export function reasonOf(error: unknown): string {
  const { responseText, reason, message } = error as Record<string, string | undefined>;
  const text = responseText || reason || message || String(error);
  return ENCRYPTION.get(text) ?? text;
}

/** Nobody answered, as without a network: later it may work. */
export const isOutOfReach = (error: unknown): boolean =>
  ["ECONNECTION", "ETIMEDOUT", "ESOCKET", "EDNS"].includes((error as { code?: string }).code ?? "");
