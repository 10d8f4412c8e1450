/** What failed in a workflow: its sandbox reaches nothing at GitHub, so an agent gets the end of each log along. */
import { z } from "zod";
import type { QuotedText } from "../models/quotedData.ts";
import { type AskRepository, listAll } from "./pages.ts";

export const MOST_JOBS = 5;
const LONGEST_LOG = 20_000;

const jobsReply = z.object({
  jobs: z.array(z.object({ id: z.number(), name: z.string(), conclusion: z.string().nullish() })),
});

/** Null: GitHub doesn't have it, or doesn't give it. */
export async function endOfLog(ask: AskRepository, job: number, most = LONGEST_LOG): Promise<string | null> {
  const reply = await ask(`/actions/jobs/${job}/logs`);
  if (!reply.ok) return null;
  // A log may be longer than what fits into memory.
  let text = "";
  for await (const piece of reply.body?.pipeThrough(new TextDecoderStream()) ?? [])
    text = (text + piece).slice(-most);
  return text;
}

export async function readFailedJobs(ask: AskRepository, run: number): Promise<QuotedText[]> {
  const jobs = await listAll(ask, `/actions/runs/${run}/jobs?filter=latest`, async (page) =>
    page.ok ? jobsReply.parse(await page.json()).jobs : [],
  );
  const failed = jobs.filter(({ conclusion }) => conclusion === "failure" || conclusion === "timed_out");
  return Promise.all(
    failed.slice(0, MOST_JOBS).map(async ({ id, name }) => ({
      title: `The end of the log of the job “${name}”`,
      text: (await endOfLog(ask, id)) ?? "GitHub doesn't have its log any more.",
    })),
  );
}
