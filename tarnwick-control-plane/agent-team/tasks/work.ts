/** An agent at work: one question to the model after the other, until the task is done. */

import type { Services } from "../../group.ts";
import { type Job, RETRY_SOON } from "../../jobs/jobs.ts";
import { streamAnswer } from "../../models/ask.ts";
import type { QuotedText } from "../../models/quotedData.ts";
import { everybodyIn } from "../../rights/items.ts";
import { findPassages, type Passage } from "../../search/search.ts";
import type { Database } from "../../shared/database.ts";
import { failure, PassingFailure } from "../../shared/errors.ts";
import { type Agent, findAgent, listAgents, requireActive } from "../agents.ts";
import { openAnswer, recordSpending } from "../spending.ts";
import { isForOthers, questionFor, readParts } from "./brief.ts";
import { defineCodeChanges, haveCodeChanged, readCodeChange } from "./codeChanges.ts";
import { tellsClosed, writeAnew } from "./found.ts";
import { endTask, handOff, payerOf, startWork, TASK_JOB } from "./handOff.ts";
import { handIn } from "./reviews.ts";
import { addCost, changeTask, findTask, partsOf, type Task, withStage } from "./tasks.ts";

/** More would only wait for the model server together. */
const AT_ONCE = 16;
/** How often the text that is being written is kept for those who watch. */
const KEEP_MS = 1000;

interface TaskInput {
  task_id: string;
}

export function defineTaskWork(services: Services): void {
  defineCodeChanges(services);
  services.jobs.define<TaskInput>(TASK_JOB, (job) => work(services, job).catch(noteWait(services.db, job)), {
    atOnce: AT_ONCE,
    retryAfter: RETRY_SOON,
    endsWithAccess: true,
    onFailure: ({ task_id }, error) => endTask(services, task_id, { status: "failed", error }),
  });
}

/** Whoever looks on learns why nothing happens until the model server answers again. */
const noteWait =
  (db: Database, { input, signal }: Job<TaskInput, null>) =>
  (error: unknown): never => {
    const task = findTask(db, input.task_id);
    if (error instanceof PassingFailure && !signal.aborted && task && !task.ended_at) {
      const progress = withStage(task, "waiting", error.message);
      changeTask(db, task.id, { status: "queued", partial_result: null, progress });
    }
    throw error;
  };

/**
 * One answer of the model. What it costs and what follows from it are kept in one transaction: a task that was
 * interrupted asks again only for what it hasn't paid yet.
 */
async function work(services: Services, { id, input, save, signal }: Job<TaskInput, null>): Promise<void> {
  const { db } = services;
  const task = findTask(db, input.task_id);
  const agent = task && findAgent(db, task.agent_id);
  // The job may have been interrupted after all was done, and the task have gone on since.
  if (!agent || task.job_id !== id || !["queued", "running"].includes(task.status)) return;
  requireActive(agent);
  const close = openAnswer(db, task.tenant_id, agent);
  try {
    await writeAnswer(services, task, agent, { save, signal, close });
  } finally {
    close();
  }
}

async function writeAnswer(
  services: Services,
  task: Task,
  agent: Agent,
  { save, signal, close }: Pick<Job<TaskInput, null>, "save" | "signal"> & { close(): void },
): Promise<void> {
  const { db } = services;
  const account = payerOf(db, task);
  const colleagues = colleaguesFor(db, task, agent);
  const started = task.progress.length > 0 ? task.progress : withStage(task, "started");
  changeTask(db, task.id, { status: "running", progress: started, partial_result: "" });

  const pay = (usd: number) => {
    save(null);
    addCost(db, task, usd);
    recordSpending(db, account, agent.id, "task", usd);
  };
  const repositories = task.alone || task.phase || task.for_outsiders ? [] : agent.build_repos;
  const code = await readCodeChange(services, task, repositories, { signal, onCost: pay });
  if (code) {
    db.transaction(() => {
      save(null);
      haveCodeChanged(services, task, code);
    });
    return;
  }

  const isFirst = task.result === null && task.phase === null;
  const passages = isFirst ? await passagesFor(services, task) : [];
  const sources = isFirst ? passages.map(quote) : resultsOf(db, task);
  if (isFirst)
    changeTask(db, task.id, { found: passages.map(({ source, source_id }) => ({ source, source_id })) });
  let answer = "";
  let keptAt = 0;
  const pieces = streamAnswer(services, account, {
    ...questionFor(task, agent, colleagues, sources),
    signal,
    onCost(usd) {
      close();
      pay(usd);
      if (!answer.trim()) return;
      const written = findTask(db, task.id) as Task;
      if (tellsClosed(db, written)) writeAnew(services, written);
      else finish(services, written, agent, colleagues, answer.trim());
    },
  });
  for await (const piece of pieces) {
    answer += piece;
    if (Date.now() - keptAt < KEEP_MS) continue;
    keptAt = Date.now();
    save(null);
    const text = answer.trim();
    const isShown = colleagues.length === 0 || !/^[{`]/.test(text);
    if (text && isShown) {
      const progress = withStage({ ...task, progress: started }, "writing");
      changeTask(db, task.id, { partial_result: text, progress });
    }
  }
  // An empty answer has cost something all the same, which is booked by now.
  if (!answer.trim()) throw failure(502, "The model gave no answer. Try again.");
}

function finish(
  services: Services,
  task: Task,
  agent: Agent,
  colleagues: readonly Agent[],
  answer: string,
): void {
  const { db } = services;
  const { id } = task;
  const account = payerOf(db, task);
  if (colleagues.length === 0 || !isForOthers(answer)) {
    handIn(services, task, agent, answer);
    return;
  }
  const parts = readParts(answer, colleagues);
  if (!parts) {
    changeTask(db, id, { alone: true });
    startWork(services, task);
    return;
  }
  const names = [...new Set(parts.map((part) => part.agent.name))].join(", ");
  changeTask(db, id, {
    status: "delegated",
    partial_result: null,
    progress: withStage(task, "delegated", names),
  });
  for (const { agent: colleague, title, instructions } of parts) {
    const brief = `${title}\n\n${instructions}`;
    const { data, source, retells, for_outsiders: forOutsiders } = task;
    const part = { agentId: colleague.id, title, brief, data, source, retells, forOutsiders };
    handOff(services, account, part, id);
  }
}

/** A part may be divided once more, and no further. */
const MOST_LEVELS = 3;

/** Who may do parts of the task: those who report to the agent, except who has left it to others already. */
function colleaguesFor(db: Database, task: Task, agent: Agent): Agent[] {
  if (task.alone || task.phase || task.result !== null) return [];
  const involved = [agent.id];
  for (let id = task.parent_task_id; id; ) {
    const parent = findTask(db, id);
    if (parent) involved.push(parent.agent_id);
    id = parent?.parent_task_id ?? null;
  }
  if (involved.length >= MOST_LEVELS) return [];
  return listAgents(db, task.tenant_id).filter(
    ({ id, reports_to }) => reports_to === agent.id && !involved.includes(id),
  );
}

const resultsOf = (db: Database, task: Task): QuotedText[] =>
  partsOf(db, task.id).map(({ title, agent_id, status, result, error }) => ({
    title: `${findAgent(db, agent_id)?.name}: ${title}`,
    text: status === "done" ? (result ?? "") : `This part is missing. ${error ?? "It was rejected."}`,
  }));

const MOST_PASSAGES = 6;
const LONGEST_SEARCH = 500;

/** What the workspace has written down about the matter. Others may read the result, so it is what all may open. */
async function passagesFor(services: Services, task: Task): Promise<Passage[]> {
  if (task.for_outsiders) return [];
  const about = task.brief.slice(0, LONGEST_SEARCH);
  return (await findPassages(services, everybodyIn(task.tenant_id), about, MOST_PASSAGES)).passages;
}

const quote = ({ title, text }: Passage): QuotedText => ({
  title: `From the workspace: ${title}`,
  text,
  isExcerpt: true,
});
