/** What would keep an environment from working, found without preparing it. */
import type { ValidationFinding } from "../../src/lib/cloudRuns/environments.ts";
import type { CloudEnvironment } from "../../src/lib/cloudRuns/records.ts";
import { messageOf } from "../../src/lib/messageOf.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { canLimit } from "../sandbox/sandbox.ts";
import { isLocalName } from "../settings.ts";
import type { RunSecret } from "../workplace/secrets.ts";
import { newestCommit, openSource } from "../workplace/source.ts";
import { folderName } from "../workplace/workspace.ts";
import { keepsEnvironment } from "./rights.ts";
import { openSecrets } from "./secrets.ts";

/**
 * Applies to each repository separately. They are looked up at the same time, so twenty slow ones
 * don't add up to ten minutes.
 */
const LOOK_MS = 30_000;

export async function findProblems(
  services: Services,
  account: Account,
  environment: CloudEnvironment,
): Promise<ValidationFinding[]> {
  const isTheirs = keepsEnvironment(services.db, account, environment.id);
  // Someone without the right to the credentials gets the check done without them, so a repository
  // that needs one may be reported as unreadable to them.
  const secrets = isTheirs ? openSecrets(services, environment.id) : [];
  const repositories = await Promise.all(
    environment.spec.repos.map((repo) => checkRepository(services, account, repo, secrets)),
  );
  return [...repositories.flat(), ...checkSpec(environment)];
}

/**
 * Turns every failure into a finding instead of throwing; otherwise one unreadable repository
 * would reject Promise.all and hide the findings about the rest.
 */
async function checkRepository(
  services: Services,
  account: Account,
  { url, branch }: CloudEnvironment["spec"]["repos"][number],
  secrets: readonly RunSecret[],
): Promise<ValidationFinding[]> {
  const problem = (message: string): ValidationFinding[] => [{ level: "error", field: "repos", message }];
  try {
    const source = await openSource(services, account, url, { secrets });
    const commit = await newestCommit(source, branch, AbortSignal.timeout(LOOK_MS));
    if (commit) return [];
    // No commit means two things: with a branch given, that branch is missing; with an empty one,
    // the repository has nothing in it.
    return problem(branch ? `${url} has no branch “${branch}”.` : `${url} has no commit yet.`);
  } catch (error) {
    // Takes the first line in which git states its reason, such as one beginning with “fatal:”,
    // and falls back to the whole message if there is none.
    const [reason = ""] = messageOf(error)
      .split("\n")
      .filter((line) => /^(fatal|remote|error):/.test(line));
    return problem(`${url} can't be read. ${reason || messageOf(error)}`.trim());
  }
}

function checkSpec({ spec, secrets }: Pick<CloudEnvironment, "spec" | "secrets">): ValidationFinding[] {
  const findings: ValidationFinding[] = [];
  const add = (level: ValidationFinding["level"], field: string, message: string) =>
    findings.push({ level, field, message });
  const { repos, setup_commands, test_command, start_command, preview_url, machine } = spec;

  // With the places app, lib, app, the third is kept because indexOf finds app at 0 and not at 2.
  // The Set then reports a place used three times only once.
  const places = repos.map(({ url, path }) => path || folderName(url));
  for (const place of new Set(places.filter((place, index) => places.indexOf(place) !== index)))
    add("error", "repos", `Two repositories are checked out to “${place}”. Give one of them another path.`);

  // Uses the names that come with the environment, not the opened values, so this check gives the
  // same result for every reader.
  const given = new Set([...secrets.map(({ name }) => name), ...Object.keys(spec.env)]);
  const commands = [...setup_commands, test_command ?? "", start_command ?? ""].join("\n");
  // Names that the shell or the command itself sets are written otherwise, or given a value there.
  const wanted = new Set(
    [...commands.matchAll(/\$\{?([A-Z][A-Z0-9]*_(?:TOKEN|KEY|SECRET|PASSWORD))\b/g)].map(
      ([, name = ""]) => name,
    ),
  );
  for (const name of wanted) {
    if (!given.has(name) && !commands.includes(`${name}=`))
      add("warning", "secrets", `A command uses ${name}, which the environment doesn't have.`);
  }

  if (preview_url) {
    const host = URL.parse(preview_url)?.hostname;
    if (!host || !isLocalName(host))
      add("warning", "preview_url", "The project answers inside the sandbox: give an address of localhost.");
    if (!start_command) add("warning", "start_command", "Without it nothing answers at the preview address.");
  }
  if (!test_command) add("info", "test_command", "Without tests an agent can't prove that its change works.");
  if (machine && machine !== "medium" && !canLimit())
    add("info", "machine", "The computer that runs work on can't hold sizes: each gets what is free.");
  return findings;
}
