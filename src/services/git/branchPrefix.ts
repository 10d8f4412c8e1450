/** The part that the user puts before the names of agents' branches. */

const trimmed = (prefix: string): string => prefix.trim().replace(/\/+$/, "");

/** By git's own rules. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: git refuses them
const REFUSED = /[\x00-\x20\x7f]|[~^:?*[\\]|\.\.|@\{|\/\/|\/\.|\.lock\//;

const refusal = (what: string) => `Git allows no ${what} in a branch's name: new ones get no prefix.`;

/** Why git would refuse branches with this prefix; "" when it takes them. */
export function branchPrefixProblem(prefix: string): string {
  const text = trimmed(prefix);
  if (/^[-./]/.test(text)) return refusal(`“${text[0]}” at the beginning`);
  const refused = REFUSED.exec(`${text}/`)?.[0];
  return refused ? refusal(refused <= " " ? "spaces" : `“${refused}”`) : "";
}

export function withBranchPrefix(prefix: string, name: string): string {
  const text = trimmed(prefix);
  return text && !branchPrefixProblem(text) ? `${text}/${name}` : name;
}
