import type { Secret } from "../../tarnwick-orchestrator/secretForms.ts";

/** A credential with its value: for a run's programs only, never for a reply, a log or a step. */
export interface RunSecret extends Secret {
  name: string;
  /** Taken away before the agent starts. */
  buildOnly: boolean;
}

/** What an environment itself carries for GitHub, under the names that GitHub's own programs read. */
const NAMES = ["GITHUB_TOKEN", "GH_TOKEN"];
export const githubTokenIn = (secrets: readonly RunSecret[] = []): string | undefined =>
  secrets.find(({ name }) => NAMES.includes(name))?.value;
