/**
 * Weeks of a run at random: its setup, its agent, others on the target and on its branch, merges, and a server that dies.
 * Each writes lines and files of its own, so whatever happened, what the target holds in the end is known.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { beginPictures, type Scene, takePicture } from "../workplace/pictures.ts";
import { commitAt, copiesIn, copyOf, type Source } from "../workplace/source.ts";
import { begin, catchUp, findUnproposed, push, type Sender, type Work } from "./delivery.ts";
import type { PullState } from "./pullNews.ts";

/** By hand: SEEDS=120 npx vitest run --project services delivery.fuzz */
const SEEDS = Number(process.env.SEEDS ?? 4);
/**
 * A failure names its seed. FIRST=17 with SEEDS=1 plays seed 17 alone.
 */
const FIRST = Number(process.env.FIRST ?? 1);
const STEPS = 8;

/**
 * HOME is an empty folder in these worlds, so git finds no name there and would refuse to commit
 * without these.
 */
const IDENTITY = {
  GIT_AUTHOR_NAME: "Ada",
  GIT_AUTHOR_EMAIL: "ada@example.com",
  GIT_COMMITTER_NAME: "Ada",
  GIT_COMMITTER_EMAIL: "ada@example.com",
};
/**
 * The order counts: it is the order of the lines in `list`, and the final check expects them in
 * the same one.
 */
const WRITERS = ["setup", "agent", "onTarget", "onBranch"] as const;
type Writer = (typeof WRITERS)[number];

/**
 * All choices of a world come from this one sequence, so a seed gives the same story again. The
 * state stays within 32 bits, and the result is made unsigned and divided by 2 ** 32, so it is at
 * least 0 and below 1.
 */
function createRandom(seed: number) {
  let state = seed;
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let value = Math.imul(state ^ (state >>> 15), 1 | state);
    value = (value + Math.imul(value ^ (value >>> 7), 61 | value)) ^ value;
    return ((value ^ (value >>> 14)) >>> 0) / 2 ** 32;
  };
  return {
    chance: (part: number) => next() < part,
    // As `next` stays below 1, the index stays in range: with six entries, 0.99 gives 5.
    pick: <T>(all: readonly T[]) => all[Math.floor(next() * all.length)] as T,
  };
}

/**
 * A class of its own, so that `deliver` can tell the planned death from a real error, which must
 * fail the test.
 */
class Died extends Error {}

function startWorld(seed: number) {
  const top = mkdtempSync(path.join(tmpdir(), "delivery-"));
  onTestFinished(() => rmSync(top, { recursive: true, force: true, maxRetries: 5 }));
  const [origin, folder, theirs] = ["origin.git", "run", "theirs"].map((name) => path.join(top, name)) as [
    string,
    string,
    string,
  ];
  const env = { ...process.env, ...IDENTITY, HOME: path.join(folder, "home") };
  // With `-e` a script ends at its first failing command and this throws. A merge that conflicts
  // in any of the scripts below therefore fails the seed instead of passing unnoticed.
  const shell = (cwd: string, script: string) =>
    execFileSync("bash", ["-ec", script], {
      cwd,
      encoding: "utf8",
      env,
      stdio: ["ignore", "pipe", "pipe"],
    }).trim();
  const random = createRandom(seed);
  for (const name of [copiesIn(folder), path.join(folder, "home"), path.join(folder, "tmp")])
    mkdirSync(name, { recursive: true });

  // Ten lines of nobody's lie between those of two writers.
  const text = WRITERS.map((name) => `seq 10; echo ${name} 0`).join("; ");
  shell(top, `git init -q --bare -b main ${origin}; git clone -q ${origin} theirs 2>&1`);
  // With four writers `list` has 44 lines, theirs being 11, 22, 33 and 44. Git can merge changes
  // to different ones without a conflict, so any conflict that comes up is the delivery's doing.
  shell(theirs, `(${text}) > list; git add .; git commit -qm Begin; git push -q origin HEAD:main`);
  const place = path.join(folder, "work");
  // The agent's folder is cloned from the run's copy and not from the origin, so what it has from
  // the start are commits that the copy has, too.
  shell(top, `git clone -q --bare ${origin} ${copyOf(folder)}; git clone -q ${copyOf(folder)} ${place}`);

  // Shared by all writers, so no two changes have the same number and no two files the same name.
  let count = 0;
  // What the target must hold in the end: each writer's last number, and the files that it has
  // made and not removed.
  const wanted: Record<Writer, { line: number; files: Set<string> }> = Object.fromEntries(
    WRITERS.map((name) => [name, { line: 0, files: new Set() }]),
  ) as never;
  /** A change of this writer's, as a script. */
  const change = (who: Writer): string => {
    count += 1;
    const own = wanted[who];
    // The wish is noted when the script is made, not when it runs. Whoever calls `change` has to
    // run the result, once, or the final check expects something that never happened.
    own.line = count;
    const [old] = own.files;
    // The agent's change with number 3 turns its line into `agent 3`, whatever number stood there,
    // and mostly adds a file `agent-3`.
    const script = [`sed -i 's/^${who} .*/${who} ${count}/' list`];
    if (old && random.chance(0.3)) {
      own.files.delete(old);
      script.push(`rm -f ${old}`);
    } else {
      own.files.add(`${who}-${count}`);
      script.push(`echo ${count} > ${who}-${count}`);
    }
    return script.join("; ");
  };
  return { origin, folder, theirs, place, shell, random, change, wanted, env };
}

async function play(seed: number): Promise<void> {
  const world = startWorld(seed);
  const { origin, folder, theirs, place, shell, random, change, wanted, env } = world;
  const log: string[] = [];
  const signal = new AbortController().signal;
  // Unlike `shell`, this answers a failure with its code, as the delivery looks at codes itself. A
  // program ended by a signal has no status and counts as 1.
  const run: Scene["sandbox"]["run"] = async (program, args, { cwd, environment } = {}) => {
    const options = { cwd, env: { ...env, ...environment }, encoding: "utf8", maxBuffer: 2 ** 28 } as const;
    const { status, stdout, stderr } = spawnSync(program, args, options);
    return { code: status ?? 1, stdout, output: stdout + stderr };
  };
  const scene: Scene = {
    sandbox: { run, home: `${folder}/home`, tmp: `${folder}/tmp` },
    place,
    folder,
    signal,
  };
  const source: Source = { url: origin, environment: {}, hasCredential: true };
  // A pull request's address is its index here, as text.
  const pulls: (PullState & { branch: string })[] = [];
  // A branch that isn't there gives an empty string instead of an error, and callers test for
  // that.
  const tipOf = (branch: string) => shell(origin, `git rev-parse -q --verify refs/heads/${branch} || true`);

  let work: Work;
  let dies = false;
  const sender: Sender = {
    scene,
    work: () => work,
    save(changes) {
      // `send` saves these two together once the push is through. Dying here leaves the origin
      // with the commit while `work` still has the old `known` and a pending `sent`, which
      // `findPlace` has to sort out next time.
      if (dies && "known" in changes && "sent" in changes) {
        dies = false;
        throw new Died();
      }
      // Through JSON, so that a key set to undefined vanishes and nothing is shared with the
      // caller's objects.
      work = JSON.parse(JSON.stringify({ ...work, ...changes }));
    },
    openSource: async () => source,
    async readPull(address) {
      const pull = pulls[Number(address)] as (typeof pulls)[number];
      // An open pull request follows its branch, and keeps its last commit if that is deleted. A
      // merged one stays at the commit that was merged.
      return { ...pull, commit: pull.state === "open" ? tipOf(pull.branch) || pull.commit : pull.commit };
    },
    nameBranch: (earlier) => `run-${earlier}`,
    hasOwnBranch: true,
    author: IDENTITY,
    secrets: [],
    hide: (shown) => shown,
    onPushed: () => {},
    listWritten: () => [],
    conflicts: [],
    noteConflicts: () => {},
  };

  const known = await commitAt(folder, "main");
  work = { branch: "run-0", target: "main", known, found: known };
  shell(place, "git switch -qc run-0");
  // This has to come before `begin`, which takes the files as they are for the setup's work. Any
  // later, and the change would count as the agent's and be pushed.
  if (random.chance(0.7)) shell(place, change("setup"));
  await beginPictures(scene, known);
  await begin(sender);

  // Starting from the newest state of the origin makes the push a plain step forward. The branch
  // must exist there, or the checkout fails.
  const others = (branch: string, who: Writer) => {
    log.push(`${who} on ${branch}`);
    shell(
      theirs,
      `git fetch -q; git checkout -q -B ${branch} origin/${branch}; ${change(who)}; git add -A; git commit -qm ${who}; git push -q origin ${branch}`,
    );
  };
  const mergedByHand = new Set<string>();
  const merge = () => {
    const pull = pulls.findLast(({ state }) => state === "open");
    const branch = pull?.branch ?? work.branch;
    const tip = tipOf(branch);
    if (!tip) return;
    const kind = random.pick(["merge", "squash"]);
    // Half means all but the newest commit, `tip~1`. The rest then still has to find its way to
    // the target.
    const isHalf = !pull && random.chance(0.3);
    // Whoever squashes one half has conflicts with the other.
    const how = isHalf ? "merge" : kind;
    // After half a merge the branch stays, since the other half is on the origin nowhere else.
    const deletes = !isHalf && random.chance(0.5);
    log.push(
      `${how} ${isHalf ? "half of " : ""}${branch}${pull ? "" : " by hand"}${deletes ? ", deleted" : ""}`,
    );
    const commit = isHalf ? `${tip}~1` : tip;
    const join =
      how === "squash"
        ? `git merge -q --squash ${commit}; git commit -qm Squashed --allow-empty`
        : `git merge -q --no-edit ${commit}`;
    shell(theirs, `git fetch -q; git checkout -q -B main origin/main; ${join}; git push -q origin main`);
    if (pull) Object.assign(pull, { state: "merged", commit });
    else mergedByHand.add(branch);
    if (deletes) shell(origin, `git update-ref -d refs/heads/${branch}`);
  };

  /** What agents do with their git, none of which may matter. */
  const HABITS = [
    "true",
    "true",
    "git add -A; git commit -qm Own",
    "git add -A; git commit -qm Own; git commit -q --amend --allow-empty -m Anew",
    "rm -rf .git; git init -q",
    "git switch -qc elsewhere-$RANDOM; git add -A; git commit -qm There",
    "git stash -q && git stash pop -q || true",
  ];
  const turn = async () => {
    // As each message begins.
    await catchUp(sender, await takePicture(scene, work), true);
    const times = random.pick([1, 2]);
    for (let time = 0; time < times; time++) {
      const habit = random.pick(HABITS);
      log.push(`agent: ${habit}`);
      // The change comes first and the habit after it, so the files must count even where the
      // agent has committed them, moved to another branch or thrown its repository away.
      shell(place, `${change("agent")}; ${habit}`);
    }
    // Between the agent's work and its delivery, so that the push meets a target, a branch or a
    // merge that the run hasn't seen yet.
    if (random.chance(0.2)) others("main", "onTarget");
    if (random.chance(0.2) && canPushThere()) others(work.branch, "onBranch");
    if (random.chance(0.15)) merge();
    dies = random.chance(0.25);
    if (dies) log.push("the server dies");
    await deliver();
    // With nothing to push, the death never came. Left set, it would strike in a later delivery
    // that the log doesn't tell of.
    dies = false;
  };
  const deliver = async () => {
    try {
      const problem = await push(sender, "Work", true);
      expect(problem, log.join("\n")).toBeNull();
      const open = await findUnproposed(sender);
      // Now and then the pushed branch gets no pull request, as if the run had stopped in between.
      // A merge that follows is then one by hand.
      if (!open || random.chance(0.2)) return;
      pulls.push({ state: "open", commit: tipOf(open.branch), target: open.target, branch: open.branch });
      sender.save({ pull: String(pulls.length - 1) });
    } catch (error) {
      if (!(error instanceof Died)) throw error;
    }
  };
  // Others go on only with a branch that is still in use. Once it is merged the run moves to the
  // next one, and a change left on the old branch would be wanted but need not reach the target.
  const canPushThere = () => {
    const tip = tipOf(work.branch);
    return (
      tip !== "" &&
      !mergedByHand.has(work.branch) &&
      !shell(origin, `git merge-base --is-ancestor ${tip} main && echo in || true`) &&
      pulls.every(({ branch, state }) => branch !== work.branch || state === "open")
    );
  };

  try {
    for (let step = 0; step < STEPS; step++) {
      const what = random.pick(["turn", "turn", "turn", "main", "branch", "merge"]);
      if (what === "turn") await turn();
      else if (what === "main") others("main", "onTarget");
      else if (what === "merge") merge();
      else if (canPushThere()) others(work.branch, "onBranch");
    }
    // `dies` is false by now, so this one gets through and brings along whatever an earlier death
    // has held up.
    await deliver();
    log.push("end");
    const last = tipOf(work.branch);
    if (last)
      shell(
        theirs,
        `git fetch -q; git checkout -q -B main origin/main; git merge -q --no-edit ${last}; git push -q origin main`,
      );
    // Only the writers' lines have letters, so 4 of the 44 remain.
    const lines = shell(origin, "git show main:list")
      .split("\n")
      .filter((line) => /[a-z]/i.test(line));
    const names = shell(origin, "git ls-tree --name-only main")
      .split("\n")
      .filter((name) => name !== "list");
    const pushed = WRITERS.filter((name) => name !== "setup");
    // The setup's line must still read 0: its changes are there for the agent to work with and are
    // never proposed. The others must show their last number, so an older version that came back
    // would be noticed.
    expect(lines).toEqual(WRITERS.map((name) => `${name} ${name === "setup" ? 0 : wanted[name].line}`));
    // A missing name is lost work, and one too many is a removed file that came back or one of the
    // setup's.
    expect(names.sort()).toEqual(pushed.flatMap((name) => [...wanted[name].files]).sort());
  } catch (error) {
    // The log tells the steps up to the failure, and the seed repeats them.
    throw new Error(`Seed ${seed}: ${(error as Error).message}\n${log.join("\n")}`, { cause: error });
  }
}

test.each(Array.from({ length: SEEDS }, (_, at) => FIRST + at))(
  "nothing is lost, doubled or taken back (%i)",
  play,
);
