/** Agents of the team in conversations: whoever mentions one hands it work, and it answers in the thread. */
import { plainText } from "../../src/lib/format/plainText.ts";
import type { Account } from "../accounts/accounts.ts";
import { findAgent, listAgents } from "../agent-team/agents.ts";
import { handOff } from "../agent-team/tasks/handOff.ts";
import { findTask, readableResults, runsToldIn } from "../agent-team/tasks/tasks.ts";
import type { Services } from "../group.ts";
import { notify } from "../notifications/notifications.ts";
import { type Channel, placeOf } from "./channels.ts";
import { tellReaders } from "./liveSpaces.ts";
import { findMentioned } from "./mentions.ts";
import { listMessages, listThread, type Message, tasksInMessages } from "./messages.ts";
import { ownWordsOf } from "./ownWords.ts";
import { postReply } from "./writing.ts";

const ANSWER = "spaces-agent-answer";

interface Answer {
  channel_id: string;
  root_id: number;
  place: string;
  task_id: string;
}

export function defineAgentAnswers(services: Services): void {
  const { db, jobs } = services;
  jobs.define<Answer>(ANSWER, async ({ input, save }) => {
    const task = findTask(db, input.task_id);
    const agent = task && findAgent(db, task.agent_id);
    if (!agent) return;
    const reason = task.error ?? "A reviewer rejected my answer.";
    const body = task.status === "done" && task.result ? task.result : `I couldn't do this. ${reason}`;
    const isPosted = db.transaction(() => {
      save(null);
      const author = {
        tenantId: task.tenant_id,
        name: agent.name,
        kind: "agent" as const,
        taskId: task.id,
        askerId: task.account_id,
      };
      if (!postReply(services, author, input.channel_id, input.root_id, body)) return false;
      notify(db, task.account_id, {
        title: `${agent.name} answered you in ${input.place}`,
        // The message closes with the repositories that it tells of; a copy here wouldn't.
        body: runsToldIn(db, [task.id]).length > 0 ? "" : plainText(body).slice(0, 300),
        target: { module: "spaces", kind: "message", id: String(input.root_id) },
      });
      return true;
    });
    if (isPosted) tellReaders(services, task.tenant_id, input.channel_id, "changed");
  });
}

/** How much of the conversation an agent gets to read. */
const MOST_BEFORE = 20;

export function handOffMentions(
  services: Services,
  account: Account,
  channel: Channel,
  message: Message,
): void {
  const { db } = services;
  const said = ownWordsOf(message.body);
  const agents = findMentioned(said, listAgents(db, account.tenantId));
  if (agents.length === 0) return;
  const root = message.thread_root_id;
  const before =
    root === null ? listMessages(db, account, channel.id, message.id) : listThread(db, account, root);
  const heard = before.filter(({ id, deleted }) => id !== message.id && !deleted).slice(-MOST_BEFORE);
  const conversation = heard.map(({ author, body }) => `${author}: ${body}`).join("\n\n");
  const data = [
    ...(conversation ? [{ title: "What was said before", text: conversation }] : []),
    ...(said === message.body ? [] : [{ title: "The whole message", text: message.body }]),
  ];
  const place = placeOf(channel);
  for (const { id: agentId } of agents) {
    handOff(services, account, {
      agentId,
      title: said.trim().split("\n")[0] ?? "",
      brief: `${said}

(${account.name} wrote this to you in ${place}. Your answer appears there as a message: keep it as short as the matter allows, without headings.)`,
      data,
      retells: readableResults(db, account, tasksInMessages(db, heard)),
      source: { module: "spaces", kind: "message", id: String(message.id) },
      next: { job: ANSWER, input: { channel_id: channel.id, root_id: root ?? message.id, place } },
    });
  }
}
