/*
 * Lets an agent work out the setup commands of an environment and shows what it proposes. The run
 * is read through a query; starting one reloads that query, and its state decides which buttons
 * can be used. Nothing reaches the environment until the user applies the proposal, which merges
 * the commands into the current spec and saves it as an update. After that onChanged brings the
 * new record.
 */
import { Button } from "../../app/controls/Button.tsx";
import type { SetupAgentProposal, SetupAgentRun } from "../../lib/cloudRuns/environments.ts";
import type { CloudEnvironment } from "../../lib/cloudRuns/records.ts";
import { setupAgentRun, updateEnvironment } from "../../services/controlPlane/environments.ts";
import { EditorSection } from "./EditorSection.tsx";
import { type EnvironmentSectionProps, useAttempt, useReportedQuery } from "./sections.ts";

/**
 * A queued run counts as working too, so a second one cannot be started while the first waits. The
 * empty run used before the first answer has no state and does not count.
 */
const isWorking = ({ state }: SetupAgentRun) => state === "queued" || state === "running";

/** An agent finds out which commands set up the project; the user decides whether they are taken over. */
export function SetupAgentSection({
  env,
  onChanged,
  onError,
}: EnvironmentSectionProps & { env: CloudEnvironment }) {
  // Without the second argument the call only reads the last run; start passes true to begin a new
  // one.
  const { data: run = {}, reload } = useReportedQuery(
    onError,
    ["setup-agent", env.id, env.version],
    () => setupAgentRun(env.id),
    {
      keepsAnswer: true,
    },
  );
  const { running, attempt } = useAttempt<"start" | "apply">(onError);
  const works = isWorking(run);
  const { state, proposal } = run;

  const start = () =>
    attempt("start", async () => {
      await setupAgentRun(env.id, true);
      await reload();
    });
  // Takes over the setup commands as a whole, but each of the other commands only if the agent
  // found one. A proposal with ["npm ci"] and no test command replaces the setup and keeps the
  // test command that the spec had.
  const apply = async ({ setup_commands, ...found }: SetupAgentProposal) => {
    const { test_command, start_command, preview_url } = found;
    // Names the fields one by one, so notes, missing secrets and the verified mark do not end up
    // in the spec.
    const spec = {
      ...env.spec,
      setup_commands,
      ...(test_command && { test_command }),
      ...(start_command && { start_command }),
      ...(preview_url && { preview_url }),
    };
    const note = "applied the setup agent's proposal";
    // Sends the spec that the change started from along with the new one.
    if (await attempt("apply", () => updateEnvironment(env.id, { spec, note, read: { spec: env.spec } })))
      await onChanged();
  };
  // An earlier proposal stays visible, so the button then offers another run.
  const startLabel = proposal ? "Run again" : "Set up with agent";
  return (
    <EditorSection
      title="Set up with an agent"
      hint="An agent installs the repository in this environment's sandbox, runs the tests, and proposes the commands that worked. It does not change the repository."
    >
      <div className="cloud-actions">
        <Button disabled={running !== null || works || !env.spec.repos?.length} onClick={() => void start()}>
          {works ? "Agent is working…" : startLabel}
        </Button>
        {proposal && !works && (
          <Button
            variant="primary"
            disabled={running !== null || proposal.setup_commands.length === 0}
            onClick={() => void apply(proposal)}
          >
            Apply proposal
          </Button>
        )}
      </div>
      {state && !works && !proposal && (
        <p>
          The last setup run ({state}) did not produce a proposal. Runs keep using the stock image with this
          environment's current commands.
        </p>
      )}
      {proposal && <Proposal proposal={proposal} secrets={env.secrets.map(({ name }) => name)} />}
    </EditorSection>
  );
}

/**
 * Shows the commands and what is still in the way. An unverified proposal gets a warning but can
 * be applied all the same.
 */
function Proposal({ proposal, secrets }: { proposal: SetupAgentProposal; secrets: readonly string[] }) {
  const { setup_commands, test_command, start_command, missing_secrets = [], verified, notes } = proposal;
  // Pairs each command with its kind, then drops the pairs without a command. One setup command
  // and a test command, with nothing to start, give two lines.
  const lines = [
    ...setup_commands.map((command) => ["setup", command]),
    ["test", test_command],
    ["start", start_command],
  ].filter(([, command]) => command);
  // Names are compared exactly, so the same name in other letter case still counts as missing.
  const missing = missing_secrets.filter((name) => !secrets.includes(name));
  return (
    <>
      {!verified && (
        <p className="cloud-finding is-warning">
          Not verified: the agent could not get setup and tests passing. Applying it is a starting point; runs
          fall back to the stock image and do their own setup.
        </p>
      )}
      {lines.length > 0 && (
        <ul className="cloud-lines" aria-label="Proposal">
          {lines.map(([kind, command]) => (
            <li key={`${kind} ${command}`}>
              <span>
                {kind} <code>{command}</code>
              </span>
            </li>
          ))}
        </ul>
      )}
      {missing.length > 0 && <p>Needs secrets you have not added: {missing.join(", ")}.</p>}
      {notes && <p>{notes}</p>}
    </>
  );
}
