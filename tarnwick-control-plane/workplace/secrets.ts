/** A credential with its value: for a run's programs only, never for a reply, a log or a step. */
export interface RunSecret {
  name: string;
  value: string;
  /** Taken away before the agent starts. */
  buildOnly: boolean;
}

/** What an environment itself carries for GitHub, under the names that GitHub's own programs read. */
export const githubTokenIn = (secrets: readonly RunSecret[] = []): string | undefined =>
  secrets.find(({ name }) => name === "GITHUB_TOKEN" || name === "GH_TOKEN")?.value;

/** Shorter ones would also cut words that have nothing to do with them: "1", "test". */
const SHORTEST_HIDDEN = 6;

/** What a program printed, without the secrets that it was given. */
export function hideSecrets(text: string, secrets: readonly Pick<RunSecret, "value">[]): string {
  const values = secrets
    // A value of several lines, such as a key, is printed line by line.
    .flatMap(({ value }) => [value, ...value.split("\n")])
    .map((value) => value.trim())
    .filter((value) => value.length >= SHORTEST_HIDDEN)
    .flatMap((value) => [value, Buffer.from(value).toString("base64"), encodeURIComponent(value)])
    .sort((a, b) => b.length - a.length);
  return values.reduce((shown, value) => shown.replaceAll(value, "••••"), text);
}
