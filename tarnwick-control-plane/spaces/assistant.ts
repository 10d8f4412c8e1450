/** Whoever mentions VARO in a conversation gets an answer in the thread. */
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { disabledModulesOf } from "../org/modules.ts";
import type { Channel } from "./channels.ts";
import { findMentioned } from "./mentions.ts";
import type { Message } from "./messages.ts";

/** The job that answers, which VARO itself defines. */
export const VARO_ANSWER = "spaces-varo-answer";
export const VARO = "VARO";

export interface AskedOfVaro {
  channel_id: string;
  root_id: number;
  question: string;
}

export function askVaro({ db, jobs }: Services, account: Account, channel: Channel, message: Message): void {
  const { tenantId, id: accountId } = account;
  if (findMentioned(message.body, [{ name: VARO }]).length === 0) return;
  if (disabledModulesOf.read(db, tenantId).disabled.includes("varo")) return;
  const question = message.body.replace(/@varo\b[,:]?/gi, "").trim();
  if (!question) return;
  const input: AskedOfVaro = {
    channel_id: channel.id,
    root_id: message.thread_root_id ?? message.id,
    question,
  };
  jobs.start(VARO_ANSWER, { accountId, tenantId, input });
}
