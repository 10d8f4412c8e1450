/** Of scripts that stand in the page itself, these allow only the ones that they name. */
const NAMES_INLINE = /^'(nonce-|sha\d+-|strict-dynamic')/i;

/**
 * What a site's policy (of the header "content-security-policy") says of a page that is shown in the browser pane. The
 * pane is the page's window, so nobody else holds it; and the pane's own scripts may run in the page. All else stays: many
 * sites keep what their users have uploaded from acting by nothing but this.
 *
 * `inline`: the hash of a script that the pane puts into the page, as policies name it.
 */
export const policyInPane = (policy: string, inline?: string): string =>
  policy
    .split(",")
    .map((one) => onePolicy(one, inline))
    .filter(Boolean)
    .join(", ");

function onePolicy(policy: string, inline?: string): string {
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
    if (more.length > 0) rules.set(name, [...sources.filter((one) => one !== "'none'"), ...more]);
  };
  allow("script-src", rules.get("script-src") ?? rules.get("default-src"), true);
  allow("script-src-elem", rules.get("script-src-elem"), false);
  return [...rules].map((rule) => rule.flat().join(" ")).join("; ");
}
