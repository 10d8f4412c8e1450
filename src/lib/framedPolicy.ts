/** Of scripts that stand in the page itself, these allow only the ones that they name. */
const NAMES_INLINE = /^'(nonce-|sha\d+-|strict-dynamic')/i;

/**
 * What a site's policy (of the header "content-security-policy") says of a page that is shown in the browser pane. The
 * pane is the page's window, so nobody else holds it; and the pane's own scripts may run in the page. All else stays: many
 * sites keep what their users have uploaded from acting by nothing but this.
 *
 * `inline`: the hash of a script that the pane puts into the page, as policies name it. `address`: where the page may send
 * requests whatever else it may, as the pane answers them.
 */
export const policyInPane = (policy: string, own: { inline?: string; address?: string } = {}): string =>
  policy
    .split(",")
    .map((one) => onePolicy(one, own))
    .filter(Boolean)
    .join(", ");

const withoutNone = (sources: string[]) => sources.filter((one) => one.toLowerCase() !== "'none'");

function onePolicy(policy: string, { inline, address }: { inline?: string; address?: string }): string {
  const rules = new Map<string, string[]>();
  for (const rule of policy.split(";")) {
    const [name = "", ...sources] = rule.trim().split(/\s+/);
    // The first one counts.
    if (name && !rules.has(name.toLowerCase())) rules.set(name.toLowerCase(), sources);
  }
  rules.delete("frame-ancestors");
  rules.delete("require-trusted-types-for");
  const allow = (name: string, sources: string[] | undefined, isForEval: boolean) => {
    if (!sources) return;
    const isOpen = sources.includes("'unsafe-inline'") && !sources.some((one) => NAMES_INLINE.test(one));
    const more = [...(isForEval ? ["'unsafe-eval'"] : []), ...(inline && !isOpen ? [inline] : [])];
    if (more.length > 0) rules.set(name, [...withoutNone(sources), ...more]);
  };
  const reached = rules.get("connect-src") ?? rules.get("default-src");
  allow("script-src", rules.get("script-src") ?? rules.get("default-src"), true);
  allow("script-src-elem", rules.get("script-src-elem"), false);
  if (reached && address) rules.set("connect-src", [...withoutNone(reached), address]);
  return [...rules].map((rule) => rule.flat().join(" ")).join("; ");
}

/** Each list of those who may hold the page, as a site's policy names them. */
export const holdersNamedIn = (policy: string): string[][] =>
  [...policy.matchAll(/frame-ancestors([^;,]*)/gi)].map(([, sources = ""]) => sources.trim().split(/\s+/));

const portOf = ({ protocol }: URL, port: string) => port || (protocol === "https:" ? "443" : "80");

/** Whether a policy's source means the page: "https:", "*.example.com", "http://localhost:*". */
export function isNamedBy(source: string, page: URL): boolean {
  if (source === "*" || source === page.protocol) return true;
  const [, scheme = page.protocol, host = "", port = ""] =
    /^(?:(https?:)\/\/)?([^:/']+)(?::(\d+|\*))?\/?$/.exec(source.toLowerCase()) ?? [];
  const isHost = host.startsWith("*.") ? page.hostname.endsWith(host.slice(1)) : page.hostname === host;
  const isPort = port === "*" || portOf(page, port) === portOf(page, page.port);
  return isHost && isPort && (scheme === page.protocol || scheme === "http:");
}
