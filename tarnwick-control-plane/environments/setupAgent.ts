/**
 * Finds out how a project is set up: a model proposes the commands, they are tried on a fresh clone, and what went
 * wrong goes into the next proposal. Only what has run well here is called verified.
 */
import { mkdir } from "node:fs/promises";
import path from "node:path";
import { z } from "zod";
import type { SetupAgentRun } from "../../src/lib/cloudRuns/environments.ts";
import type { CloudEnvironment } from "../../src/lib/cloudRuns/records.ts";
import { messageOf } from "../../src/lib/messageOf.ts";
import { secretHider } from "../../tarnwick-orchestrator/secretForms.ts";
import { type Account, findAccount } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { askForRecord } from "../models/ask.ts";
import type { QuotedText } from "../models/quotedData.ts";
import { requireSandbox } from "../sandbox/consent.ts";
import { removeFolder } from "../sandbox/removeFolder.ts";
import type { Sandbox } from "../sandbox/sandbox.ts";
import { bookSpending, requireSpendingLeft } from "../workplace/budget.ts";
import { fetchRepositories, inWorkplace, placeOf, type Workplace } from "../workplace/workspace.ts";
import { mayReadLog } from "./buildLogs.ts";
import { type Build, folderOfBuild } from "./buildRecords.ts";
import { isClonedPersonally } from "./forRun.ts";
import { noteActivity, requireEnvironment } from "./records.ts";
import { secretsForCommands } from "./rights.ts";

const KIND = "environment-setup";
/**
 * Counts all proposals, the first included: after a failed fourth one the result is returned as it
 * is.
 */
const ATTEMPTS = 4;
/**
 * Holds for each command by itself, not for the whole attempt. The message in tryOut spells out 15
 * minutes, so both must change together.
 */
const LONGEST_COMMAND_MS = 15 * 60_000;
/**
 * Bytes read from the start of each telling file, whereas MOST_TOLD counts characters from the end
 * of a command's output, where the error usually stands.
 */
const MOST_READ = 6000;
const MOST_TOLD = 4000;

export const SETUP_SYSTEM =
  "You find out how a software project is set up on a fresh Linux machine: the commands that install its dependencies and build it, the one that runs its tests, and the one that starts it. Each setup command runs by itself in bash, in the project's folder, as an ordinary user who can install only into the home folder. Prefer what the project's own files and checks say. Name the fewest commands that are enough.";

const command = z.string().trim().min(1).max(4000);
/**
 * The shape that the model's answer must have. setup_commands has no default, so a project that
 * needs none must be answered with an empty list.
 */
const proposal = z.object({
  setup_commands: z.array(command).max(20),
  test_command: command.optional(),
  start_command: command.optional(),
  /** Where the started project answers, on localhost. */
  preview_url: z.string().max(500).optional(),
  /** Names of environment variables with credentials that the setup can't do without. */
  missing_secrets: z.array(z.string().max(200)).max(50).default([]),
  notes: z.string().max(2000).default(""),
});
type Proposal = z.output<typeof proposal>;

type Setup = Pick<Build, "environmentId" | "version" | "accountId" | "isPersonal"> & {
  state: string;
  proposal: string | null;
};

/** Whoever may not read the repositories sees only that an agent is at work. */
export function readSetup(services: Services, account: Account, environmentId: string): SetupAgentRun {
  const setup = services.db.get<Setup>(
    `SELECT environment_id AS environmentId, state, proposal, version, account_id AS accountId,
       is_personal AS isPersonal FROM environment_setups WHERE environment_id = ?`,
    environmentId,
  );
  if (!setup) return {};
  const { state, proposal } = setup;
  // Only a finished run stores a proposal, so the states queued, running and failed are shown
  // without asking about rights. Once there is one, a reader without the right gets an empty
  // object, the state included.
  if (!proposal) return { state };
  return mayReadLog(services, account, setup) ? { state, proposal: JSON.parse(proposal) } : {};
}

export function startSetup(
  services: Services,
  account: Account,
  environment: CloudEnvironment,
): SetupAgentRun {
  const { db, jobs } = services;
  requireSandbox(services, account);
  requireSpendingLeft(db, account.tenantId);
  // A second start while one is queued or running changes nothing and returns the current state.
  // That state is readable here whatever the rights, since no proposal is stored yet.
  if (!["queued", "running"].includes(readSetup(services, account, environment.id).state ?? "")) {
    // Row and job are written together. A row left at queued without its job would turn away every
    // later start.
    db.transaction(() => {
      db.run(
        `INSERT OR REPLACE INTO environment_setups (environment_id, state, version, account_id)
         VALUES (?, 'queued', ?, ?)`,
        environment.id,
        environment.version,
        account.id,
      );
      const { id: accountId, tenantId } = account;
      jobs.start(KIND, { accountId, tenantId, input: environment.id });
      noteActivity(db, account, environment, "started the setup agent");
    });
  }
  return readSetup(services, account, environment.id);
}

/**
 * Leaving out found clears the proposal, so a run that begins or fails never shows the result of
 * an earlier one.
 */
const keep = (
  { db }: Pick<Services, "db">,
  id: string,
  state: string,
  found: SetupAgentRun["proposal"] | null = null,
) =>
  db.run(
    "UPDATE environment_setups SET state = ?, proposal = ? WHERE environment_id = ?",
    state,
    found && JSON.stringify(found),
    id,
  );

export function defineSetupAgent(services: Services): void {
  const { db } = services;
  services.jobs.define<string>(
    KIND,
    async ({ input: id, accountId, signal, save }) => {
      const account = findAccount(db, accountId);
      if (!account) return;
      const environment = requireEnvironment(db, account, id);
      keep(services, id, "running");
      const isPersonal = await isClonedPersonally(services, account, environment.spec);
      // The version is written again because the environment may have been saved between queueing
      // and running. Together with is_personal it is what readSetup later hands to mayReadLog.
      db.run(
        "UPDATE environment_setups SET version = ?, is_personal = ? WHERE environment_id = ?",
        environment.version,
        Number(isPersonal),
        id,
      );
      const found = await findSetup(services, account, environment, signal);
      // The state, the proposal and the activity change together, so nobody reads finished without
      // a result.
      db.transaction(() => {
        save(null);
        keep(services, id, "finished", found);
        noteActivity(
          db,
          null,
          environment,
          found.verified ? "the setup agent succeeded" : "the setup agent found no setup that works",
        );
      });
    },
    {
      atOnce: 2,
      endsWithAccess: true,
      // Reads the name directly, because requireEnvironment would need an account and none is at
      // hand. If the environment's row is gone, there is nothing to mark.
      onFailure(input, reason) {
        const id = input as string;
        const found = db.get<{ name: string }>("SELECT name FROM environments WHERE id = ?", id);
        if (!found) return;
        keep(services, id, "failed");
        noteActivity(db, null, { id, name: found.name }, `the setup agent failed: ${reason}`);
      },
    },
  );
}

async function findSetup(
  services: Services,
  account: Account,
  chosen: CloudEnvironment,
  signal: AbortSignal,
): Promise<NonNullable<SetupAgentRun["proposal"]>> {
  // The commands are the model's here, but the hosts and variables are those of whoever saved the environment.
  const secrets = await secretsForCommands(services, account, chosen, chosen.spec.repos[0]?.url ?? "");
  // The snapshot is dropped so that the commands aren't tried on a machine that an earlier build
  // has already prepared. Where secretsForCommands gives nothing, the setup goes on without
  // credentials.
  const environment = { ...chosen, secrets: secrets ?? [], snapshot: null };
  // One name each time, so that a process that dies leaves nothing behind for good.
  const folder = folderOfBuild(services.settings, `setup-${chosen.id}`);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const workplace: Workplace = { folder, repos: environment.spec.repos, environment };
  const attempts: QuotedText[] = [];
  // Shares the attempts array with the loop below: each failure pushed there is seen by the next
  // proposal.
  const attempt = (sandbox: Sandbox) =>
    proposeAndTry(services, account, workplace, sandbox, attempts, signal);
  try {
    // Fetched once for all attempts; only the three folders below are cleared between them.
    await fetchRepositories(services, account, workplace, () => {}, signal);
    for (let number = 1; ; number++) {
      // Nothing of an earlier attempt may help this one.
      for (const part of ["home", "work", "tmp"]) await removeFolder(path.join(folder, part));
      const { wanted, worked, problem } = await inWorkplace(services, account, workplace, signal, attempt);
      // If the fourth proposal is A, B, C and C fails, the result has setup_commands A and B,
      // verified false, and up to 600 characters of the problem in its notes. Commands that all
      // work without a test command also stay unverified, since nothing has shown that the project
      // runs.
      if (!problem || number === ATTEMPTS) {
        const notes = [wanted.notes, problem?.slice(0, 600)].filter(Boolean).join("\n\n");
        const verified = !problem && wanted.test_command !== undefined;
        return { ...wanted, setup_commands: worked, notes, verified };
      }
      attempts.push({
        title: `Attempt ${number}`,
        text: `${JSON.stringify(wanted.setup_commands)}\n${problem}`,
      });
    }
  } finally {
    // Runs on success, failure and abort alike, as the folder holds cloned code.
    await removeFolder(folder);
  }
}

/**
 * One round inside the sandbox: describe the project, ask the model, try its answer. Trouble with
 * a command comes back as problem, whereas spent budget, a failed question or an abort throws and
 * ends the whole run.
 */
async function proposeAndTry(
  services: Services,
  account: Account,
  { repos, environment }: Workplace,
  sandbox: Sandbox,
  attempts: readonly QuotedText[],
  signal: AbortSignal,
) {
  const secrets = environment?.secrets ?? [];
  const hide = secretHider(secrets);
  // Everything runs in the folder of the first repository; the cast relies on the spec demanding
  // at least one.
  const place = placeOf(sandbox, repos[0] as Workplace["repos"][number]);
  const project = await describeProject(sandbox, place, signal);
  // Asked again in each round, because the previous proposal's cost was booked through onCost and
  // may have used up what was left.
  requireSpendingLeft(services.db, account.tenantId);
  // The model learns the names of the credentials but not their values: project texts pass through
  // hide here, and the output quoted in earlier attempts did so in tryOut.
  const wanted = await askForRecord(services, account, {
    system: SETUP_SYSTEM,
    prompt: [
      `These credentials are there as environment variables: ${secrets.map(({ name }) => name).join(", ") || "none"}.`,
      attempts.length > 0
        ? "What was proposed before didn't work. Propose the whole setup again, with that mended."
        : "Propose the setup.",
    ].join("\n"),
    data: [...project.map(({ title, text }) => ({ title, text: hide(text), isExcerpt: true })), ...attempts],
    schema: proposal,
    signal,
    onCost: (usd) => void bookSpending(services.db, account.tenantId, usd),
  });
  const { worked, problem } = await tryOut(sandbox, place, wanted, hide, signal);
  return { wanted, worked, problem };
}

/** Files that say how a project is built, where they are. */
const TELLING =
  "README* package.json .nvmrc .tool-versions pyproject.toml requirements*.txt setup.py Makefile justfile Cargo.toml go.mod pom.xml build.gradle* Gemfile composer.json mix.exs CMakeLists.txt Dockerfile .github/workflows/*.yml .github/workflows/*.yaml CONTRIBUTING*";

async function describeProject(sandbox: Sandbox, place: string, signal: AbortSignal): Promise<QuotedText[]> {
  const run = async (script: string) =>
    (await sandbox.run("bash", ["-c", script], { cwd: place, signal })).stdout;
  // TELLING stays unquoted so that bash expands the patterns, and nullglob drops those without a
  // match. If none match, printf still prints an empty line, which the filter below removes.
  const names = (await run(`shopt -s nullglob; printf '%s\\n' ${TELLING}`)).split("\n");
  const files = await Promise.all(
    names.filter(Boolean).map(async (name) => {
      // The name is passed as an argument of its own and not inside a script, so a file such as
      // “README old.md” is read correctly.
      const { stdout } = await sandbox.run("head", ["-c", String(MOST_READ), "--", name], {
        cwd: place,
        signal,
      });
      return { title: name, text: stdout };
    }),
  );
  const tools = "node npm pnpm yarn bun python3 pip3 uv go cargo java mvn ruby php make gcc cmake";
  // Exit codes are ignored and only stdout counts, so a program that isn't installed is simply
  // absent from the list.
  return [
    { title: "Files", text: await run("git ls-files | head -n 400") },
    {
      title: "Installed programs",
      text: await run(`for name in ${tools}; do command -v $name; done; node --version; python3 --version`),
    },
    ...files.filter(({ text }) => text.trim()),
  ];
}

/** Which setup commands have worked, and what the first thing was that didn't. */
async function tryOut(
  sandbox: Sandbox,
  cwd: string,
  { setup_commands, test_command }: Proposal,
  hide: (text: string) => string,
  signal: AbortSignal,
): Promise<{ worked: string[]; problem: string | null }> {
  const worked: string[] = [];
  // Returns null on success and otherwise a text for the next prompt. Each command gets a new
  // bash, so a cd or an export doesn't reach the next one.
  const run = async (text: string): Promise<string | null> => {
    const limit = AbortSignal.timeout(LONGEST_COMMAND_MS);
    try {
      const { code, output } = await sandbox.run("bash", ["-c", text], {
        cwd,
        signal: AbortSignal.any([signal, limit]),
      });
      // Hidden first and cut afterwards: a credential sliced in two at the cut would no longer be
      // recognised.
      return code === 0 ? null : `\`${text}\` ended with ${code}:\n${hide(output).slice(-MOST_TOLD)}`;
    } catch (error) {
      // An abort of the whole job must not pass for a failed command, or the loop would go on to
      // ask for another proposal.
      signal.throwIfAborted();
      return limit.aborted
        ? `\`${text}\` took longer than 15 minutes.`
        : `\`${text}\`: ${hide(messageOf(error))}`;
    }
  };
  // Stops at the first failure, since later commands may build on earlier ones. worked is
  // therefore always an unbroken beginning of the proposal.
  for (const text of setup_commands) {
    const problem = await run(text);
    if (problem) return { worked, problem };
    worked.push(text);
  }
  // Failing tests leave all setup commands in worked. The start command isn't tried, so verified
  // says nothing about it.
  return { worked, problem: test_command ? await run(test_command) : null };
}
