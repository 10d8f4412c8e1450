/** How long a "Retry-After" header asks to wait, in milliseconds: it names seconds, or a time. */
export function retryAfterMs(header: string | null | undefined): number {
  if (!header) return 0;
  const seconds = Number(header);
  const wait = Number.isNaN(seconds) ? Date.parse(header) - Date.now() : seconds * 1000;
  return Math.max(wait || 0, 0);
}
