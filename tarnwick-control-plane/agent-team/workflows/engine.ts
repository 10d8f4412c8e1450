/**
 * Takes runs from step to step. Nothing waits in memory: work of agents, waits and deadlines are rows, and each of
 * them goes on with the run when it is done.
 */

import type { WorkflowDefinition, WorkflowStep } from "../../../src/lib/agentTeam/records.ts";
import { messageOf } from "../../../src/lib/messageOf.ts";
import { type Account, findAccount } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import { notify, notifyRole } from "../../notifications/notifications.ts";
import { can, membersWith, requireRole } from "../../rights/roles.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { handOff, stopTask } from "../tasks/handOff.ts";
import { findTask } from "../tasks/tasks.ts";
import { END, fillIn, nameOfStep, nameValues, type RunValues } from "./definition.ts";
import { describeRun, findRun, type RunStep, requireRun, storeRun, type WorkflowRun } from "./runs.ts";
import {
  findWorkflow,
  isLive,
  publishedDefinition,
  SCHEDULE,
  switchOff,
  type Workflow,
} from "./workflows.ts";

const STEP_DONE = "run-workflow-step";
const DUE = "run-workflow-due";
/** A branch that leads back would otherwise run forever, and cost money each time. */
const MOST_STEPS = 200;
/** Of one workflow, not yet ended. */
const MOST_OPEN = 1000;

export function defineWorkflows(services: Services): void {
  const { db, clock, jobs } = services;
  jobs.define<{ run_id: string; task_id: string }>(STEP_DONE, async ({ input, save }) =>
    db.transaction(() => {
      // Saving inside the transaction keeps the job's own record and the run's move together: if
      // going on throws, neither is kept.
      save(null);
      goOnAfterTask(services, input.run_id, input.task_id);
    }),
  );
  // The key is the id of the run. A run that was canceled or has ended is no longer waiting, so a
  // deadline that still comes up for it does nothing.
  clock.define<null>(DUE, ({ key }) => {
    const run = findRun(db, key);
    if (run?.status === "waiting") goOnAfterWait(services, run);
  });
  clock.define<null>(SCHEDULE, ({ key }) => {
    const workflow = findWorkflow(db, key);
    if (workflow && isLive(workflow)) startByItself(services, workflow, {}, "schedule");
  });
}

interface Start {
  definition: WorkflowDefinition;
  input: Record<string, unknown>;
  trigger: string;
}

export function startRun(
  services: Services,
  account: Account,
  { id: workflowId }: Workflow,
  { definition, input, trigger }: Start,
): WorkflowRun {
  const { db } = services;
  // Waiting runs count too, since they have no ended_at yet. With 999 open another one starts,
  // with 1000 it is refused.
  const open = db.get<{ n: number }>(
    "SELECT count(*) AS n FROM run_workflow_runs WHERE workflow_id = ? AND ended_at IS NULL",
    workflowId,
  );
  if ((open?.n ?? 0) >= MOST_OPEN) {
    throw failure(429, "Too many runs are in progress. Try again shortly.", { "retry-after": "60" });
  }
  // This list holds the state of each step, in the same order as the steps of the definition.
  // addTakeover relies on that order when it uses one index for both lists.
  const steps = definition.steps.map(
    (step): RunStep => ({ id: step.id, name: nameOfStep(step), type: step.type, status: "pending" }),
  );
  const id = newId("run");
  return db.transaction(() => {
    // The run gets its own copy of the definition, so publishing the workflow anew doesn't change
    // a run under way, and a step can be added to this run alone.
    db.run(
      `INSERT INTO run_workflow_runs (id, workflow_id, tenant_id, account_id, definition, input, trigger, status, steps, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, 'running', ?, ?)`,
      id,
      workflowId,
      account.tenantId,
      account.id,
      JSON.stringify(definition),
      JSON.stringify(input),
      trigger,
      JSON.stringify(steps),
      new Date().toISOString(),
    );
    // The first steps are done within the same transaction, so an error thrown here takes the new
    // row back as well. Without steps the run goes straight to the end and succeeds.
    goTo(services, findRun(db, id) as WorkflowRun, definition.steps[0]?.id ?? END);
    return findRun(db, id) as WorkflowRun;
  });
}

/**
 * Whoever published the workflow pays. Answers false where they couldn't publish it any more: it is switched off then,
 * and managers hear of it.
 */
export function startByItself(
  services: Services,
  workflow: Workflow,
  input: Record<string, unknown>,
  trigger: "schedule" | "webhook",
): boolean {
  const { db } = services;
  const definition = publishedDefinition(db, workflow);
  if (!definition) return false;
  const account = findAccount(db, workflow.published_by ?? "");
  // The role is looked up at each start, not just when publishing. Errors of startRun, such as too
  // many open runs, pass through to the caller and don't switch the workflow off.
  const isAllowed = account !== undefined && can(db, account, "manager");
  if (isAllowed) startRun(services, account, workflow, { definition, input, trigger });
  else {
    switchOff(services, workflow);
    notifyRole(db, workflow.tenant_id, "manager", {
      title: `“${workflow.name}” was switched off`,
      body: `Whoever had published it ${account ? "is no manager any more" : "has left"}. Publish it again, then switch it on.`,
      target: { module: "run", kind: "workflow", id: workflow.id },
    });
  }
  return isAllowed;
}

/** Does steps until one has to be waited for, and keeps the run as it then stands. */
function goTo(services: Services, run: WorkflowRun, first: string): void {
  // The step is looked up anew in each round because doStep may have put an approval into the
  // definition, whose id it then answers.
  for (let next: string | null = first; next; ) {
    const step = run.definition.steps.find(({ id }) => id === next);
    // A target that matches no step, as END is meant to be, ends the run well.
    if (!step) end(run, "succeeded");
    else if (++run.taken > MOST_STEPS) {
      // The count belongs to the run and not to this loop, so circles that pass through waits or
      // agents are caught too. Step 200 is still done; the next one ends the run instead.
      end(run, "failed", `It went in circles and was stopped after ${MOST_STEPS} steps.`);
    }
    next = step && !run.ended_at ? doStep(services, run, step) : null;
  }
  // doStep, markStep and end change the object in memory, so what they did is kept here, once,
  // after the last of them.
  storeRun(services.db, run);
  if (run.status === "failed") tellStarter(services, run);
}

/** Answers the id of the next step, or null when the run goes on later or not at all. */
function doStep(services: Services, run: WorkflowRun, step: WorkflowStep): string | null {
  run.current_step = step.id;
  if (step.type === "condition") {
    // A source that hasn't run yet, or left no output, is compared as an empty text.
    const isMet = isConditionMet(step, valuesOf(run).outputs[step.source] ?? "");
    markStep(run, "done", { output: isMet ? "Yes" : "No" });
    return isMet ? step.then : step.else;
  }
  if (step.type === "agent") {
    const account = findAccount(services.db, run.account_id);
    // The approval becomes the next step, and the agent's step comes round again after it.
    // Together they take three from the limit of steps: this attempt, the approval and the second
    // attempt.
    if (!account) return addTakeover(run, step);
    // After a wait the status is still "waiting", and goOnAfterTask ignores runs that aren't
    // running.
    run.status = "running";
    try {
      // The work is handed off before the step is marked, so in a circle its text can still use
      // the output that this same step left in the round before. The id of the task is what
      // goOnAfterTask later compares.
      markStep(run, "running", { task_id: assign(services, account, run, step) });
    } catch (error) {
      markStep(run, "failed");
      end(run, "failed", messageOf(error));
    }
    return null;
  }
  // Both kinds wait by the same clock, in minutes: an approval of 24 hours becomes 1440.
  const minutes = step.type === "wait" ? step.minutes : step.timeout_hours * 60;
  const due = new Date(Date.now() + minutes * 60_000);
  run.status = "waiting";
  markStep(run, "waiting", { due_at: due.toISOString() });
  services.clock.at(DUE, run.id, due);
  if (step.type === "approval") {
    notifyRole(services.db, run.tenant_id, "manager", {
      title: `“${findWorkflow(services.db, run.workflow_id)?.name ?? nameOfStep(step)}” needs an approval`,
      body: step.message.slice(0, 300),
      target: { module: "run", kind: "workflow-run", id: run.id },
    });
  }
  return null;
}

const LONGEST_APPROVAL_HOURS = 168;

/** Nobody is left to pay for the step: a manager is asked before it. Answers the id of that approval. */
function addTakeover(run: WorkflowRun, { id: next }: WorkflowStep): string {
  const [id, type, name] = [newId("step"), "approval", "Take over"] as const;
  const message =
    "Whoever started this run has left. When you approve, it goes on in your name, and you pay for it.";
  // With steps a and b, where b has nobody to pay, both lists become a, approval, b. nextAfter
  // then leads from the approval to b without a special case.
  const place = run.steps.findIndex((step) => step.id === next);
  const approval = { id, type, name, message, timeout_hours: LONGEST_APPROVAL_HOURS };
  run.definition.steps = run.definition.steps.toSpliced(place, 0, approval);
  run.steps = run.steps.toSpliced(place, 0, { id, type, name, status: "pending" });
  return id;
}

function assign(
  services: Services,
  account: Account,
  run: WorkflowRun,
  step: WorkflowStep & { type: "agent" },
): string {
  const values = valuesOf(run);
  // The model gets a text in which {{input.topic}} reads “input.topic” (see the data), with the
  // value beside it in the data. The title for people, below, has the value itself.
  const { text, data, steps } = nameValues(`${step.title}\n\n${step.instructions}`, values);
  const title = fillIn(step.title, values);
  const next = { job: STEP_DONE, input: { run_id: run.id } };
  // Tasks whose results this brief draws on. Steps without a task, such as conditions and
  // approvals, add nothing here.
  const retells = run.steps.flatMap(({ id, task_id }) => (task_id && steps.includes(id) ? [task_id] : []));
  return handOff(services, account, { agentId: step.agent_id, title, brief: text, data, retells, next }).id;
}

const valuesOf = ({ input, steps }: WorkflowRun): RunValues => ({
  input,
  outputs: Object.fromEntries(steps.map(({ id, output = "" }) => [id, output])),
});

/** What an earlier round left on the step goes. */
function markStep(run: WorkflowRun, status: RunStep["status"], rest: Partial<RunStep> = {}): void {
  // The current step is rebuilt from its id, name and type, so output, task_id and due_at are lost
  // unless they are passed again. Other steps stay as they are.
  run.steps = run.steps.map(({ id, name, type, ...old }) =>
    id === run.current_step ? { id, name, type, status, ...rest } : { id, name, type, ...old },
  );
}

function end(
  run: WorkflowRun,
  status: "succeeded" | "failed" | "canceled",
  error: string | null = null,
): void {
  Object.assign(run, { status, error, ended_at: new Date().toISOString() });
}

/**
 * For failures outside goTo, which would otherwise store the run and tell the starter. An empty
 * output or a missing task id is left off the step.
 */
function fail(services: Services, run: WorkflowRun, error: string, output?: string, taskId?: string): void {
  markStep(run, "failed", { ...(output && { output }), ...(taskId && { task_id: taskId }) });
  end(run, "failed", error);
  storeRun(services.db, run);
  tellStarter(services, run);
}

/** Managers, where the starter has left. */
function tellStarter(services: Services, run: WorkflowRun): void {
  const { db } = services;
  const { id, workflow_id, tenant_id, account_id } = run;
  const name = findWorkflow(db, workflow_id)?.name ?? "Your workflow";
  const target = { module: "run", kind: "workflow-run", id } as const;
  const starter = findAccount(db, account_id);
  for (const reader of starter ? [starter] : membersWith(db, tenant_id, "manager")) {
    // The error is described for each reader separately, not once for all.
    const body = describeRun(services, reader, run).error ?? "";
    notify(db, reader.id, { title: `“${name}” failed`, body, target });
  }
}

function nextAfter({ definition: { steps }, current_step }: WorkflowRun): string {
  // Order in the list decides, also after a branch: with steps c, a, b, where condition c leads to
  // a or b, the run that took a goes on to b. After the last step comes END.
  return steps[steps.findIndex(({ id }) => id === current_step) + 1]?.id ?? END;
}

/** Blanks around a text and its case don't count. */
function isConditionMet({ op, value }: WorkflowStep & { type: "condition" }, output: string): boolean {
  // An output of " Approved " equals the value "approved". With an empty value, "contains" is met
  // by whatever the output is.
  const [text, wanted] = [output, value].map((one) => one.trim().toLowerCase()) as [string, string];
  const checks = {
    contains: text.includes(wanted),
    not_contains: !text.includes(wanted),
    equals: text === wanted,
    is_empty: text === "",
    not_empty: text !== "",
  };
  return checks[op];
}

function goOnAfterTask(services: Services, runId: string, taskId: string): void {
  const { db } = services;
  const [run, task] = [findRun(db, runId), findTask(db, taskId)];
  const current = run?.steps.find(({ id }) => id === run.current_step);
  // Drops reports that come too late: the run was canceled, stands at another step, or has given
  // this step to a newer task in a further round.
  if (!task || run?.status !== "running" || current?.task_id !== taskId) return;
  // Added before the outcome is looked at, so that failed work counts as well. goOn or fail stores
  // it.
  run.cost_usd += task.team_cost_usd;
  // Somebody else may have let the work go on since its starter has left.
  if (!findAccount(db, run.account_id)) run.account_id = task.account_id;
  if (task.status === "done") goOn(services, run, task.result ?? "", taskId);
  else
    fail(
      services,
      run,
      `“${current.name}” failed. ${task.error ?? "A reviewer rejected the work."}`,
      task.result ?? "",
      taskId,
    );
}

function goOnAfterWait(services: Services, run: WorkflowRun): void {
  const current = run.steps.find(({ id }) => id === run.current_step);
  if (current?.type === "wait") goOn(services, run, "");
  else fail(services, run, `Nobody decided on “${current?.name}” in time.`);
}

function goOn(services: Services, run: WorkflowRun, output: string, taskId?: string): void {
  // Marking comes first because it goes by current_step, which doStep sets to the next step, and
  // because that step may read this output.
  markStep(run, "done", { ...(output && { output }), ...(taskId && { task_id: taskId }) });
  goTo(services, run, nextAfter(run));
}

export interface Decision {
  decision: "approve" | "reject";
  note: string;
  /** The step that the person saw: the run may stand at another one by now. */
  step_id?: string | undefined;
}

export function decide(
  services: Services,
  account: Account,
  id: string,
  { decision, note, step_id }: Decision,
): WorkflowRun {
  const { db, clock } = services;
  return db.transaction(() => {
    const run = requireRun(db, account, id);
    requireRole(db, account, "manager");
    const current = run.steps.find((step) => step.id === run.current_step);
    // A second decision on the same approval ends here, since the first has moved the run on.
    // Without step_id the decision applies to whichever approval the run stands at.
    if (run.status !== "waiting" || current?.type !== "approval" || (step_id && current.id !== step_id)) {
      throw failure(409, "This was decided already, or the run has gone on.");
    }
    // This must come before goOn: the next step may set a new deadline under the same name and run
    // id, and canceling afterwards would hit that one.
    clock.cancel(DUE, id);
    // Once its starter has left, the run is whoever's who lets it go on.
    if (!findAccount(db, run.account_id)) run.account_id = account.id;
    // The note becomes the output of the approval, so later conditions and placeholders can use
    // it. The account is settled by now, since an agent's step that follows looks for it at once.
    if (decision === "approve") goOn(services, run, note);
    else fail(services, run, `${account.name} rejected “${current.name}”.`, note);
    return requireRun(db, account, id);
  });
}

export function cancelRun(services: Services, account: Account, id: string): WorkflowRun {
  const { db, clock } = services;
  return db.transaction(() => {
    const run = requireRun(db, account, id);
    if (run.ended_at) throw failure(409, "This run has ended already.");
    // Read before markStep, which drops the task's id from the step.
    const task = run.steps.find((step) => step.id === run.current_step)?.task_id;
    clock.cancel(DUE, id);
    markStep(run, "canceled");
    end(run, "canceled");
    storeRun(db, run);
    // By now the run is stored as canceled, so goOnAfterTask ignores whatever the stopped task
    // still reports.
    if (task) stopTask(services, task, "The workflow was canceled.");
    return requireRun(db, account, id);
  });
}
