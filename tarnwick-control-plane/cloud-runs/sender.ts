/** A run as its delivery sees it. */
import path from "node:path";
import type { Account } from "../accounts/accounts.ts";
import { identityOf } from "../hosted-git/review.ts";
import { outlast } from "../shared/outlast.ts";
import { githubTokenIn } from "../workplace/secrets.ts";
import { openSource } from "../workplace/source.ts";
import type { Site } from "../workplace/workspace.ts";
import { hasOwnBranch, nextBranchName, subjectOf, titleOf } from "./branches.ts";
import type { Sender, Work } from "./delivery.ts";
import type { RunDesk } from "./desk.ts";
import { readPullState } from "./pullNews.ts";
import { NEWS_OF_PULL } from "./pullWatch.ts";
import { listWritten, type Run } from "./records.ts";
import type { RunServices } from "./work.ts";

/**
 * Fails when the run has no work yet. `save` goes through here too, so it can only change work
 * that exists, never begin it.
 */
export function requireWork({ progress }: Run): Work {
  if (!progress.work) throw new Error("The run's files aren't ready.");
  return progress.work;
}

/** What was said last, in a line. */
export function taskTitle({ run, hide }: Pick<RunDesk, "run" | "hide">): string {
  const { request, progress } = run();
  // With "- create d.txt" as the task the title is made from "create d.txt". If nothing is left,
  // or there was no task, the request's subject is used. `hide` gets the text before `titleOf`
  // does, so it sees it whole.
  const task = progress.task?.replace(NEWS_OF_PULL, "").replace(/^\s*- /, "");
  return titleOf(hide(task || subjectOf(request)));
}

/**
 * Only the id and the request are read once. Everything that changes is asked of the desk at each
 * use, so a sender kept for long still sees the run's present state.
 */
export function createSender(services: RunServices, account: Account, desk: RunDesk, site: Site): Sender {
  const { place, secrets, signal } = site;
  const { id, request } = desk.run();
  return {
    scene: site,
    work: () => requireWork(desk.run()),
    save: (changes) => desk.progress({ work: { ...requireWork(desk.run()), ...changes } }),
    openSource: () => openSource(services, account, request.repoUrl, { secrets, signal }),
    readPull(address) {
      // A copy with the given address, so that a pull request can be read without changing the run
      // that is stored.
      const run = { ...desk.run(), prUrl: address };
      const read = () => readPullState(services, account, run, githubTokenIn(secrets));
      return outlast(read, signal, services.settings.pauses.outage);
    },
    nameBranch: (earlier) => nextBranchName(desk, earlier),
    get hasOwnBranch() {
      return hasOwnBranch(desk.run());
    },
    author: identityOf(account),
    secrets: desk.secrets,
    hide: desk.hide,
    onPushed(branch) {
      desk.tell("pushed", { branch });
      desk.keep({ branch });
    },
    // Names come out relative to the workspace, however they were written: with `/work` as the
    // place, both `/work/a.txt` and `src/../a.txt` become `a.txt`. A file outside it starts with
    // `../`.
    listWritten: () =>
      listWritten(services.db, id).map((name) => path.posix.relative(place, path.posix.resolve(place, name))),
    get conflicts() {
      return desk.run().progress.conflicts ?? [];
    },
    // Files are added to those already noted, each once: a and b followed by b and c give a, b, c.
    // None is taken off here.
    noteConflicts: (files) =>
      desk.progress({ conflicts: [...new Set([...(desk.run().progress.conflicts ?? []), ...files])] }),
  };
}
