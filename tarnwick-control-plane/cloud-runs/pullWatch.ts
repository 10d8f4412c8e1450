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
const LONGEST_QUIET_DAYS = 30;
const LONGEST_TEXT = 20_000;
const NO_CHECKS =
  "What is connected at GitHub may not read them. Comments and conflicts still reach the agent; tell it yourself what fails.";
const QUIET = `It has had nothing to do on its pull request for ${LONGEST_QUIET_DAYS} days, and watches it no longer. Write to it if it should.`;
const ENOUGH = `It has seen to its pull request ${MOST_FIXES} times by itself. There is something new again: write to the agent if it should go on.`;

/** As many news as one message takes, and at least one of them: the others come with a later look. */
function takeFitting(items: PullNews["items"]): PullNews["items"] {
  let length = 0;
  const end = items.findIndex(({ text }) => {
    length += text.length;
    return length > LONGEST_TEXT;
  });
  return end < 0 ? items : items.slice(0, Math.max(end, 1));
}

export const NEWS_OF_PULL = "Your pull request needs another look:";

export interface PullWatch {
  /** For every run that has ended by itself; does nothing for those that nobody wants watched. */
  begin(run: Run): void;
  /** Somebody has a look at the run: it may go on by itself as often again. */
  renew(id: string): void;
}

/** `goOn` is called in a transaction. */
export function createPullWatch(services: RunServices, goOn: (run: Run, text: string) => void): PullWatch {
  const { db, clock, jobs } = services;
  const tell = ({ accountId, request }: Run, what: string, body: string) =>
    notify(db, accountId, { title: `“${titleOf(subjectOf(request))}” ${what}`, body });
  /** What doesn't pass by itself is told once, until the run hears that again. */
  const report = (run: Run, problem: string | null, subject = "its pull request") => {
    if ((run.progress.unheard ?? null) === problem) return;
    db.transaction(() => {
      const update = "UPDATE agent_runs SET progress = json_set(progress, '$.unheard', ?) WHERE id = ?";
      db.run(update, problem, run.id);
      if (problem) tell(run, `hears nothing of ${subject}`, problem);
    });
  };
  const lookLater = (id: string) => clock.at(KIND, id, new Date(Date.now() + LOOK_MS));

  clock.define(KIND, ({ key: id }) => {
    const run = findRun(db, id);
    // A run at work is looked at again when it ends.
    if (!run || isActive(run)) return;
    lookLater(id);
    jobs.start(KIND, { accountId: run.accountId, tenantId: run.tenantId, input: id });
  });

  jobs.define<string>(KIND, async ({ input: id, accountId, save }) => {
    const account = findAccount(db, accountId);
    const before = findRun(db, id);
    if (!account) return clock.cancel(KIND, id);
    if (!before || isActive(before)) return;
    const quietSince = Date.parse(before.finishedAt ?? before.createdAt);
    if (quietSince < Date.now() - LONGEST_QUIET_DAYS * 24 * 3600_000)
      return db.transaction(() => {
        save(null);
        tell(before, "waits for you", QUIET);
        clock.cancel(KIND, id);
      });
    let news: PullNews;
    try {
      news = await readPullNews(services, account, before);
    } catch (error) {
      if (error instanceof HTTPException && !(error instanceof PassingFailure)) report(before, error.message);
      throw error;
    }
    const { isOpen, items, hidesChecks } = news;
    report(before, hidesChecks ? NO_CHECKS : null, "its pull request's checks");
    db.transaction(() => {
      save(null);
      const run = findRun(db, id);
      if (!run || isActive(run)) return;
      if (!isOpen) return clock.cancel(KIND, id);
      const { fixes, seen } = run.progress.watch ?? { fixes: 0, seen: [] };
      const fresh = takeFitting(items.filter(({ key }) => !seen.includes(key)));
      if (fresh.length === 0) return;
      if (fixes >= MOST_FIXES) {
        tell(run, "waits for you", ENOUGH);
        return clock.cancel(KIND, id);
      }
      // GitHub doesn't know at every moment whether there is a conflict.
      const watch = { fixes: fixes + 1, seen: [...seen, ...fresh.map(({ key }) => key)] };
      db.run(
        "UPDATE agent_runs SET progress = ? WHERE id = ?",
        JSON.stringify({ ...run.progress, watch }),
        id,
      );
      const list = fresh.map(({ text }) => `- ${text}`).join("\n");
      goOn(run, `${NEWS_OF_PULL}\n\n${list}`);
    });
  });

  return {
    begin({ id, request, prUrl }) {
      if (request.subscribe && prUrl) lookLater(id);
    },
    renew: (id) =>
      void db.run(
        "UPDATE agent_runs SET progress = json_replace(progress, '$.watch.fixes', 0) WHERE id = ?",
        id,
      ),
  };
}
