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

/** In Base64 a text looks different behind other text, as a password does behind its user's name. */
function inBase64(value: string): string[] {
  const bytes = Buffer.from(value);
  return [0, 1, 2].map((before) => {
    const text = Buffer.concat([Buffer.alloc(before), bytes]).toString("base64");
    // Only the letters that depend on nothing but the value.
    return text.slice(Math.ceil((before * 8) / 6), Math.floor(((before + bytes.length) * 8) / 6));
  });
}

/** As programs write them down, the longest first. No line of one is left out, and none holds a line break. */
export const writtenForms = (secrets: readonly Pick<RunSecret, "value">[]): string[] => [
  ...new Set(
    secrets
      .flatMap(({ value }) => value.split("\n"))
      .map((line) => line.trim())
      .filter((line) => line.length >= SHORTEST_HIDDEN)
      .flatMap((line) => [
        line,
        JSON.stringify(line).slice(1, -1),
        encodeURIComponent(line),
        Buffer.from(line).toString("base64"),
        ...inBase64(line),
      ])
      .sort((a, b) => b.length - a.length),
  ),
];

/** What a program printed, without the secrets that it was given. */
export const hideSecrets = (text: string, secrets: readonly Pick<RunSecret, "value">[]): string =>
  writtenForms(secrets).reduce((shown, form) => shown.replaceAll(form, "••••"), text);
