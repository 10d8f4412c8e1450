/** Sets a run going again when its pull request needs it, as its user has asked. */
import { HTTPException } from "hono/http-exception";
import { findAccount } from "../accounts/accounts.ts";
import { notify } from "../notifications/notifications.ts";
import { PassingFailure } from "../shared/errors.ts";
import { subjectOf, titleOf } from "./branches.ts";
import { type PullNews, readPullNews } from "./pullNews.ts";
import { findRun, isActive, type Run } from "./records.ts";
import type { RunServices } from "./work.ts";

const KIND = "agent-run-watch";
const LOOK_MS = 60_000;
/** An agent that can't do it would try forever, and each time costs. */
const MOST_FIXES = 5;
const LONGEST_WATCH_MS = 30 * 24 * 3600_000;
const LONGEST_TEXT = 20_000;

/** As much as one message takes, and at least one of them: the others come with a later look. */
function takeFitting(items: PullNews["items"]): PullNews["items"] {
  let length = 0;
  const end = items.findIndex(({ text }) => {
    length += text.length;
    return length > LONGEST_TEXT;
  });
  return end < 0 ? items : items.slice(0, Math.max(end, 1));
}

export interface PullWatch {
  /** For every run that has ended by itself; does nothing for those that nobody wants watched. */
  begin(run: Run): void;
}

/** `goOn` is called in a transaction. */
export function createPullWatch(services: RunServices, goOn: (run: Run, text: string) => void): PullWatch {
  const { db, clock, jobs } = services;
  /** What doesn't pass by itself is told once, until the run hears something again. */
  const report = ({ id, accountId, request, progress }: Run, problem: string | null) => {
    if ((progress.unheard ?? null) === problem) return;
    db.transaction(() => {
      db.run("UPDATE agent_runs SET progress = json_set(progress, '$.unheard', ?) WHERE id = ?", problem, id);
      const title = `“${titleOf(subjectOf(request))}” hears nothing of its pull request`;
      if (problem) notify(db, accountId, { title, body: problem });
    });
  };
  const lookLater = (id: string) => clock.at(KIND, id, new Date(Date.now() + LOOK_MS));

  clock.define(KIND, ({ key: id }) => {
    const run = findRun(db, id);
    // One at work is looked at again when it ends.
    if (!run || isActive(run)) return;
    lookLater(id);
    jobs.start(KIND, { accountId: run.accountId, tenantId: run.tenantId, input: id });
  });

  jobs.define<string>(KIND, async ({ input: id, accountId, save }) => {
    const account = findAccount(db, accountId);
    const before = findRun(db, id);
    if (!account) return clock.cancel(KIND, id);
    if (!before || isActive(before)) return;
    const isOver =
      (before.progress.watch?.fixes ?? 0) >= MOST_FIXES ||
      Date.parse(before.createdAt) + LONGEST_WATCH_MS < Date.now();
    if (isOver) return clock.cancel(KIND, id);
    let news: PullNews;
    try {
      news = await readPullNews(services, account, before);
    } catch (error) {
      if (error instanceof HTTPException && !(error instanceof PassingFailure)) report(before, error.message);
      throw error;
    }
    report(before, null);
    const { isOpen, items } = news;
    db.transaction(() => {
      save(null);
      const run = findRun(db, id);
      if (!run || isActive(run)) return;
      if (!isOpen) return clock.cancel(KIND, id);
      const { fixes, seen } = run.progress.watch ?? { fixes: 0, seen: [] };
      const fresh = takeFitting(items.filter(({ key }) => !seen.includes(key)));
      if (fresh.length === 0) return;
      // GitHub doesn't know at every moment whether there is a conflict.
      const watch = { fixes: fixes + 1, seen: [...seen, ...fresh.map(({ key }) => key)] };
      db.run(
        "UPDATE agent_runs SET progress = ? WHERE id = ?",
        JSON.stringify({ ...run.progress, watch }),
        id,
      );
      const list = fresh.map(({ text }) => `- ${text}`).join("\n");
      goOn(run, `Your pull request needs another look:\n\n${list}`);
    });
  });

  return {
    begin({ id, request, prUrl }) {
      if (request.subscribe && prUrl) lookLater(id);
    },
  };
}
