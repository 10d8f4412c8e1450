/** The IMAP client only says "Command failed" and keeps the server's own words beside it. */
export function reasonOf(error: unknown): string {
  const { responseText, message } = error as { responseText?: string; message?: string };
  return responseText || message || String(error);
}

/** Nobody answered, as without a network: later it may work. */
export const isOutOfReach = (error: unknown): boolean =>
  ["ECONNECTION", "ETIMEDOUT", "ESOCKET", "EDNS"].includes((error as { code?: string }).code ?? "");
