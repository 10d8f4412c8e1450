/** VARO in conversations: whoever mentions it gets an answer in the thread. */

import { withoutEmphasis } from "../../src/lib/modelText.ts";
import { type Account, findAccount } from "../accounts/accounts.ts";
import { RETRY_SOON } from "../jobs/jobs.ts";
import { disabledModulesOf } from "../org/modules.ts";
import { everybodyIn } from "../rights/items.ts";
import type { Services } from "../shared/group.ts";
import { answer, type Source } from "../varo/answers/answer.ts";
import { requireCloudAnswers } from "../varo/devicePolicy.ts";
import type { Channel } from "./channels.ts";
import { tellReaders } from "./liveSpaces.ts";
import { findMentioned } from "./mentions.ts";
import type { Message } from "./messages.ts";
import { postReply } from "./writing.ts";

const ANSWER = "spaces-varo-answer";
const VARO = { name: "VARO" };

interface Asked {
  channel_id: string;
  root_id: number;
  question: string;
}

export function defineVaroAnswers(services: Services): void {
  const { db, jobs } = services;
  const reply = (tenantId: string, { channel_id, root_id }: Asked, body: string) => {
    postReply(db, { ...VARO, tenantId, kind: "varo" }, channel_id, root_id, body);
    // What is part of a transaction can be read after it.
    setImmediate(() => tellReaders(services, tenantId, channel_id, "changed"));
  };
  jobs.define<Asked>(
    ANSWER,
    async ({ input, accountId, tenantId, signal, save }) => {
      const account = findAccount(db, accountId);
      if (!account) return;
      const body = await answerAloud(services, account, input.question, signal);
      db.transaction(() => {
        save(null);
        reply(tenantId, input, body);
      });
    },
    {
      retryAfter: RETRY_SOON,
      onFailure: (input, reason, { tenantId }) => reply(tenantId, input, `I couldn't answer. ${reason}`),
    },
  );
}

/** Others read it as well: only what everybody may open has a part in it. */
async function answerAloud(
  services: Services,
  account: Account,
  question: string,
  signal: AbortSignal,
): Promise<string> {
  requireCloudAnswers(services.db, account.tenantId);
  let text = "";
  let sources: Source[] = [];
  const reader = everybodyIn(account.tenantId);
  for await (const event of answer(services, account, { question, reader, signal })) {
    if ("delta" in event) text += event.delta;
    else sources = event.sources;
  }
  const cited = sources.filter(({ n }) => text.includes(`[${n}]`)).map(({ n, title }) => `[${n}] ${title}`);
  return [withoutEmphasis(text).trim(), cited.join("\n")].filter(Boolean).join("\n\n");
}

export function askVaro({ db, jobs }: Services, account: Account, channel: Channel, message: Message): void {
  const { tenantId, id: accountId } = account;
  if (findMentioned(message.body, [VARO]).length === 0) return;
  if (disabledModulesOf.read(db, tenantId).disabled.includes("varo")) return;
  const question = message.body.replace(/@varo\b[,:]?/gi, "").trim();
  if (!question) return;
  const input: Asked = { channel_id: channel.id, root_id: message.thread_root_id ?? message.id, question };
  jobs.start(ANSWER, { accountId, tenantId, input });
}
