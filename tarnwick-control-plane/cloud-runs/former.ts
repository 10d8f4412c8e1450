/** Runs that began while more was kept of their way. Their files hold work that may be nowhere else. */
import { rm } from "node:fs/promises";
import path from "node:path";
import { gitAt } from "../workplace/gitInside.ts";
import { beginPictures } from "../workplace/pictures.ts";
import { RESULT, receiveCommits } from "../workplace/source.ts";
import type { Site } from "../workplace/workspace.ts";
import type { Work } from "./delivery.ts";
import type { RunDesk } from "./desk.ts";
import type { Run } from "./records.ts";

interface FormerProgress {
  branch?: string;
  base?: { commit: string; branch: string };
  /** `start`: on top of `known`, with what the setup had left; in the sandbox only. */
  ground?: { known: string; start: string };
  earlier?: number;
  /** A pull request that is over. */
  formerPull?: string;
}

/** Null for every other run. */
export function formerWork({ progress, prUrl, request }: Run): Work | null {
  const { branch, base, ground, earlier = 0, formerPull } = progress as FormerProgress;
  if (progress.work || !branch || !base) return null;
  const known = ground?.known || base.commit;
  const pull = prUrl ?? request.pullUrl;
  // The branch of a merged pull request was left.
  const isLeft = pull === formerPull && earlier > 0;
  return { branch, target: base.branch, known, found: known, earlier, pull: isLeft ? undefined : pull };
}

/** Takes the files over as they are. */
export async function takeOverFormer(site: Site, desk: RunDesk): Promise<void> {
  const run = desk.run();
  const work = formerWork(run);
  if (!work) return;
  const { sandbox, place, folder, signal } = site;
  const { start } = (run.progress as FormerProgress).ground ?? {};
  if (start && start !== work.known) {
    const name = "former.bundle";
    const git = gitAt(sandbox, place, signal);
    const isThere = await git(["rev-parse", "--verify", "--quiet", `${start}^{commit}`], {
      answers: [0, 1, 128],
    });
    if (isThere) {
      await git(["update-ref", RESULT, start]);
      await git([
        "bundle",
        "create",
        "--quiet",
        path.posix.join(sandbox.tmp, name),
        RESULT,
        "--not",
        work.known,
      ]);
      const outside = path.join(folder, "tmp", name);
      await receiveCommits(folder, outside, signal);
      await rm(outside, { force: true });
      work.found = start;
    }
  }
  const others = (await beginPictures(site, work.known)).concat(Object.keys(run.progress.others ?? {}));
  desk.progress({ work, others: [...new Set(others)], told: [] });
}
