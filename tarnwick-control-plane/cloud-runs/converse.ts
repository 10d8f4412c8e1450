/** What a run and its agent say to each other. */
import type { AgentSpec, ContinueRequest, SessionSpec, TurnOptions } from "../../src/lib/orchestratorApi.ts";
import type { Sandbox } from "../sandbox/sandbox.ts";
import type { Leak } from "../workplace/credentials.ts";
import { OWN_FILES } from "../workplace/pictures.ts";
import { homeOf, type RunEnvironment } from "../workplace/workspace.ts";
import { runAgentTurn } from "./agent.ts";
import { createStepTeller, type Outcome } from "./agentSteps.ts";
import type { Problem } from "./delivery.ts";
import type { RunDesk } from "./desk.ts";
import type { Run, RunRequest } from "./records.ts";
import type { RunServices } from "./work.ts";

/**
 * Stands before the task when a session is taken up again without anything new having been said,
 * as after a restart or a resume.
 */
const GO_ON = "You were interrupted while you worked on this. Look at what is already there, then go on.";

/** What keeps an agent's work back until it has seen to it. */
export type Trouble = Problem | { kind: "untaken"; reason: string } | { kind: "left"; names: string[] };

/** Few would find by themselves which one a file holds, or take an ordinary word for one. */
export const leaksText = (leaks: readonly Leak[]): string =>
  leaks.map(({ name, files }) => `${name} in ${files.join(", ")}`).join("; ");

/** Tells of the trouble as a step for the user, and in words for the agent. */
function describe(trouble: Trouble): { step: string; shown: string; text: string } {
  if (trouble.kind === "conflicts") {
    const shown = trouble.files.join(", ");
    return {
      step: "conflicts_with_others",
      shown,
      text: `Others have changed something where you have, too. Both versions stand between conflict marks in these files: ${shown}. Make one of them that keeps what both wanted, and remove the marks. A file without marks, such as a picture, holds one version only: yours is in \`git show ${OWN_FILES}:<file>\`.`,
    };
  }
  // Both texts name the variable and its files, as in "TOKEN in a.ts, b.ts", and never the value:
  // the step is shown to readers of the run.
  if (trouble.kind === "credentials") {
    const shown = leaksText(trouble.leaks);
    return {
      step: "credentials_in_files",
      shown,
      text: `Nothing was pushed, because everybody who may read the repository would see the values of variables that this environment keeps secret: ${shown}. Take them out of these files: read them from the environment instead, or put the file on the list of ignored ones.`,
    };
  }
  // The agent's next message replaces the text of the pull request, which is why it is asked to
  // tell of the whole task and not just of this correction.
  if (trouble.kind === "left") {
    const shown = trouble.names.join(", ");
    return {
      step: "left_behind",
      shown,
      text: `Changes of yours stand where nothing is pushed from: ${shown}. Bring those that belong to your task to the branch that you began on, and leave the others. Your next message stands in the pull request, so let it tell of the whole task again.`,
    };
  }
  // What remains is "refused" and "untaken". Only a refusal of a branch that is new can be due to
  // its name, so only then is the agent told to begin another, although its rules otherwise forbid
  // switching.
  const advice =
    trouble.kind === "refused" && trouble.isNewBranch
      ? "Where it is the name of the branch that the repository refuses, begin one that it takes, such as `git switch --create feature/login`. Otherwise change what was refused, or put it on the list of ignored files."
      : "Mend that, or put what nobody needs on the list of ignored files.";
  return {
    step: "push_refused",
    shown: trouble.reason,
    text: `Nothing was pushed. ${trouble.reason}\n\n${advice} Your files are as they were. All of them are committed and pushed when you are done.`,
  };
}

/** The prompt and whatever the user says behind it, until there is nothing more. */
export async function converse(
  services: RunServices,
  sandbox: Sandbox,
  place: string,
  desk: RunDesk,
  environment: RunEnvironment | null,
  signal: AbortSignal,
  /** `isDone`: its task is, but for the trouble. `hidden`: what it isn't shown. */
  { trouble, isDone, hidden }: { trouble: Trouble | null; isDone: boolean; hidden: readonly string[] },
): Promise<Outcome> {
  const { request } = desk.run();
  const home = environment ? homeOf(sandbox, environment) : place;
  // Empty when the project's commands run where the agent is, so that the rules don't name a
  // folder needlessly.
  const where = home === place ? "" : ` in ${home}`;
  // Worked out once for all turns of this call. It may tell a step of its own, which therefore
  // comes before "plan_start".
  const options = await turnOptions(services, desk, environment, where, sandbox.isClosed, hidden.length > 0);
  // A session means that an earlier call has told this already.
  if (!desk.run().progress.session) desk.tell("plan_start");
  // Has to be read before isAtTask is set below, or every message would look like one that
  // interrupted a task.
  const wasAtTask = desk.run().progress.isAtTask;
  const said = desk.nextMessage();
  // firstMessage takes its words from the stored task and uses `said` only as a sign, so the run
  // is read again after nextMessage. If the task is done and only trouble is left, the agent gets
  // just what the user has added, which may be nothing.
  let message = isDone ? (said ?? "") : firstMessage(desk.run(), said !== null && !wasAtTask);
  if (!isDone) desk.progress({ isAtTask: true });
  if (trouble) {
    const { step, shown, text } = describe(trouble);
    desk.tell(step, {}, shown);
    // The trouble comes first, since nothing is pushed until it is settled. With an empty message
    // the trim leaves the trouble's text alone.
    message = `${text}\n\n${message}`.trim();
  }
  // One turn of the agent each time. What was said during a turn and not heard becomes the message
  // of the next.
  for (;;) {
    const teller = createStepTeller(desk);
    // Read anew in each round: the first turn may have begun the session that the second has to
    // continue.
    const { session } = desk.run().progress;
    await runAgentTurn(sandbox, {
      root: place,
      models: sandbox.doors.models ?? "",
      signal,
      task: {
        hidden,
        ...(session
          ? { session, continue: { ...options, message } satisfies ContinueRequest }
          : { start: newSession(options, message, request) }),
      },
      // Kept as soon as it is known and not at the end of the turn, so that an interrupted run can
      // continue the same conversation.
      onSession: (id) => desk.progress({ session: id }),
      onEvent: teller.take,
      // While the turn lasts, messages can go straight to the agent through `say`.
      onStart: (say) => void desk.listen(say),
    });
    // Closes that way and waits for it before the next message is asked for, so that none is
    // handed to a turn that is over.
    await desk.listen(null);
    // An agent that stops without an outcome counts as not done, which ends the run as failed
    // unless another message follows.
    const { isDone, text } = teller.outcome() ?? { isDone: false, text: "The agent ended without a word." };
    const outcome = { isDone, text: desk.hide(text) };
    desk.answered(outcome.text);
    const next = desk.nextMessage();
    if (next === null) return outcome;
    // Only outcomes that another turn follows are told here. The last one is returned, and the
    // caller makes the closing step of it, so it doesn't appear twice.
    desk.tell(outcome.isDone ? "message" : "failed_attempt", {}, outcome.text);
    message = next;
  }
}

/** `isNew`: the agent was at nothing else when this was said. */
function firstMessage({ request: { prompt }, progress, branch }: Run, isNew: boolean): string {
  // Until a task is stored, the prompt is the task.
  const { session, task = prompt } = progress;
  // With a session the agent still knows what came before. Something new is passed on by itself;
  // otherwise it is reminded of the task and told to look at what is there.
  if (session) return isNew ? task : `${GO_ON}\n\n## Task\n${task}`;
  // Without a session everything has to be in the message. A task that begins with the prompt
  // already says it all.
  if (task.startsWith(prompt)) return task;
  // The conversation is gone, its result isn't.
  if (branch) return `<earlier_task>\nIts result is in the files: ${prompt}\n</earlier_task>\n\n${task}`;
  // Nothing was pushed for the prompt, so it is still to be done along with the task. For the
  // prompt "add a login" and the task "use blue" the agent gets both, one after the other.
  return `${prompt}\n\n${task}`;
}

/** A question may take programs to answer, such as an auditor; they aren't for those who read what others have written. */
function partOf({ mode, mayRun }: RunRequest): Pick<AgentSpec, "role" | "mode"> {
  // Only work that isn't a question gets the building role. A question gets a worker without a
  // mode if it may run programs, and otherwise a reader.
  if (mode !== "ask") return { role: "worker", mode: "build" };
  return mayRun ? { role: "worker" } : { role: "reader", mode: "ask" };
}

/**
 * A session with a single agent, whose goal is that of the session. Later messages continue it and
 * don't come through here.
 */
const newSession = (options: TurnOptions, goal: string, request: RunRequest): SessionSpec => ({
  ...options,
  goal,
  agents: [
    {
      key: "main",
      name: "Cloud agent",
      goal,
      depends_on: [],
      ...partOf(request),
    },
  ],
  max_concurrency: 1,
  root: "",
  allow: [],
  deny: [],
});

async function turnOptions(
  { models }: RunServices,
  desk: RunDesk,
  environment: RunEnvironment | null,
  /** Its commands belong, if not to where the agent is. */
  where: string,
  isClosed: boolean,
  hasSecrets: boolean,
): Promise<TurnOptions> {
  const { request, progress } = desk.run();
  const { modelClass = "auto", modelOverride } = request;
  // If what was asked for isn't available, the run goes on with "auto" and says so in a step. The
  // override is then left out of the options below; sending it along would ask for the missing
  // model again.
  const { asAsked } = await models.route(modelOverride ?? modelClass, modelClass);
  if (!asAsked) desk.tell("answered_by_auto", {}, `${modelOverride ?? modelClass} isn't available here.`);
  const isQuestion = request.mode === "ask";
  const { test_command, start_command } = environment?.spec ?? {};
  const hasOthers = (progress.others ?? []).length > 0;
  // Entries whose condition doesn't hold are false or undefined and are filtered out before the
  // lines are joined, so each rule can stand here with its own condition.
  const rules = [
    "You work alone on a fresh clone, on a machine that is there for this task only. Nobody can answer questions.",
    isQuestion
      ? "Your last message is the result. Nothing that changes in the files is kept or pushed."
      : "When you are done, what stands in the files is committed, pushed to a branch and proposed as a pull request for you: don't push, and don't switch branches.",
    "There is no access to the project's host: no `gh`, and no push, whatever a skill says. `git fetch` brings what others had pushed when your turn began. Failed checks and what reviewers write reach you as messages.",
    hasOthers &&
      "Only the repository that you are in is pushed. What has to change in those inside it and beside it can't be: name it in your last message.",
    isClosed &&
      "Only some hosts can be reached: those of package registries and those that the user has listed.",
    hasSecrets &&
      "The values of credentials are shown to you as ••••. Your commands have the true ones in their environment or files; never write •••• into a file in their place.",
    test_command && `Prove that your change works with \`${test_command}\`${where}.`,
    start_command && `\`${start_command}\`${where} starts the project.`,
    ...(progress.setupFailures ?? []).map((text) => `This failed before you began: ${text}`),
  ];
  // A question loses the tools that write files, on top of the rule that its changes aren't kept.
  // Work on a task has the full set.
  return {
    permission: "full-auto",
    spend_chunk_usd: 0,
    model_class: asAsked ? modelClass : "auto",
    ...(asAsked && modelOverride && { model_override: modelOverride }),
    wishes: {
      rules: rules.filter(Boolean).join("\n"),
      no_sign_in_wait: true,
      ...(isQuestion && { without_tools: ["edit_file", "write_file"] }),
    },
  };
}
