/** Answers in conversations, where others read them as well. */
import { withoutEmphasis } from "../../../src/lib/modelText.ts";
import { type Account, findAccount } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import { RETRY_SOON } from "../../jobs/jobs.ts";
import { everybodyIn } from "../../rights/items.ts";
import { type AskedOfVaro, VARO, VARO_ANSWER } from "../../spaces/assistant.ts";
import { tellReaders } from "../../spaces/liveSpaces.ts";
import { postReply } from "../../spaces/writing.ts";
import { requireCloudAnswers } from "../devicePolicy.ts";
import { answer, type Source } from "./answer.ts";

/**
 * Has to run once at mounting, so that the job for questions asked in conversations has something
 * to carry it out.
 */
export function defineSpacesAnswers(services: Services): void {
  const { db, jobs } = services;
  // Answers and failures both take this way: posted as VARO below the message that asked, then
  // told to the channel's readers.
  const reply = (tenantId: string, { channel_id, root_id }: AskedOfVaro, body: string) => {
    postReply(services, { name: VARO, tenantId, kind: "varo" }, channel_id, root_id, body);
    tellReaders(services, tenantId, channel_id, "changed");
  };
  jobs.define<AskedOfVaro>(
    VARO_ANSWER,
    async ({ input, accountId, tenantId, signal, save }) => {
      // The account may be gone by the time the job runs; it then ends without a reply.
      const account = findAccount(db, accountId);
      if (!account) return;
      // The model is waited for outside the transaction, which then holds no more than the two
      // writes.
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

/** Only what everybody may open has a part in it. */
async function answerAloud(
  services: Services,
  account: Account,
  question: string,
  signal: AbortSignal,
): Promise<string> {
  // Checked when the job runs, so a policy set since the question was asked still counts.
  requireCloudAnswers(services.db, account.tenantId);
  let text = "";
  // Each list replaces the one before, so the empty one that ends an answer without marks leaves
  // no sources to name.
  let sources: Source[] = [];
  const reader = everybodyIn(account.tenantId);
  for await (const event of answer(services, account, { question, reader, signal })) {
    if ("delta" in event) text += event.delta;
    else sources = event.sources;
  }
  // Marks arrive as single numbers in brackets, so a plain search will do: "[1]" isn't found
  // within "[12]". An answer citing 1 and 3 of six passages lists those two.
  const cited = sources.filter(({ n }) => text.includes(`[${n}]`)).map(({ n, title }) => `[${n}] ${title}`);
  return [withoutEmphasis(text).trim(), cited.join("\n")].filter(Boolean).join("\n\n");
}
