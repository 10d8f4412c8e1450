import { getDomain } from "tldts";

/**
 * Whether the receiving mail server vouches for the sender's domain, by its "Authentication-Results". The sender
 * may have written such headers as well: only those in the name of the topmost one are the server's own.
 */
export function isVouched(results: readonly string[], sender: string): boolean {
  const [own, ...others] = results.map(readResults);
  if (!own) return false;
  const domain = getDomain(sender);
  return [own, ...others.filter(({ server }) => server === own.server)]
    .flatMap(({ checks }) => checks)
    .some((check) => {
      const [, checked] =
        /^(?:dmarc=pass\b.*\bheader\.from|dkim=pass\b.*\bheader\.[di])=(\S+)/i.exec(check) ?? [];
      return checked !== undefined && domain !== null && getDomain(checked) === domain;
    });
}

/** "mx.example.com; dkim=pass (2048 bits) header.d=example.org; …"; some servers leave their name out. */
function readResults(text: string): { server: string; checks: string[] } {
  const plain = text
    .replace(/"[^"]*"/g, "")
    .replace(/\([^()]*\)/g, "")
    .replace(/\s+/g, " ");
  const parts = plain.split(";").map((part) => part.trim());
  const server = parts[0]?.includes("=") ? "" : (parts[0] ?? "");
  return { server, checks: parts };
}
