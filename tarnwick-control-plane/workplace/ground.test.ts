/** With real git: what is pushed of a folder in which a setup and an agent have worked. */
import { execFileSync } from "node:child_process";
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, afterEach, beforeEach, expect, test } from "vitest";
import {
  beginAt,
  carryOver,
  comeBack,
  type Git,
  type Ground,
  moveTo,
  OWN_FILES,
  publicHead,
  readFiles,
} from "./ground.ts";

/**
 * Git refuses to commit without a name and an address. Giving them here makes the tests
 * independent of the computer's own settings, and the check for "Work Ada" relies on them.
 */
const ENVIRONMENT = {
  ...process.env,
  GIT_AUTHOR_NAME: "Ada",
  GIT_AUTHOR_EMAIL: "ada@example.com",
  GIT_COMMITTER_NAME: "Ada",
  GIT_COMMITTER_EMAIL: "ada@example.com",
};

let folder: string;
/**
 * With `-e` the script stops at its first failing command and the call throws, so a broken
 * preparation can't pass for a result.
 */
const shell = (script: string, cwd = folder) =>
  execFileSync("bash", ["-ec", script], { cwd, encoding: "utf8", env: ENVIRONMENT }).trim();
/**
 * The same contract as the one inside a sandbox, but with git run directly in `folder`: trimmed
 * output, and an error for every exit status that isn't in `answers`.
 */
const git: Git = async (args, { environment, answers = [0] } = {}) => {
  const options = { cwd: folder, encoding: "utf8", env: { ...ENVIRONMENT, ...environment } } as const;
  try {
    return execFileSync("git", args, { ...options, stdio: "pipe" }).trim();
  } catch (error) {
    const { status, stdout } = error as { status: number; stdout: string };
    // `execFileSync` throws on each status but 0. One that the caller expects is an answer and
    // gives its output.
    if (answers.includes(status)) return stdout.trim();
    throw error;
  }
};
/**
 * One commit with a file of nine lines, so that changes at its two ends can be told apart, and a
 * package.json.
 */
const PROJECT = "seq 9 > list; echo {} > package.json; git add .; git commit -qm Start";
const remove = (place: string) => rmSync(place, { recursive: true, force: true });
const templates = new Map<string, string>();
/** A repository that the script has made. A copy is there sooner than all that git starts for one. */
function begin(script: string): void {
  // Kept by the script's text: the first call with it makes the repository, later ones copy it.
  const template = templates.get(script) ?? mkdtempSync(path.join(tmpdir(), "ground-"));
  if (!templates.has(script)) shell(`git init -q -b main; ${script}`, template);
  templates.set(script, template);
  // The folder is replaced as a whole, so a test can begin several times and nothing of the round
  // before stays.
  remove(folder);
  cpSync(template, folder, { recursive: true, preserveTimestamps: true });
}
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), "ground-"));
});
afterEach(() => remove(folder));
// The templates outlive single tests and go at the very end.
afterAll(() => [...templates.values()].forEach(remove));

/**
 * Empty in a repository without commits, where git ends with 1.
 */
const head = () => git(["rev-parse", "--verify", "--quiet", "HEAD"], { answers: [0, 1] });
/** As "A docs/b.md": every file that others get to see as changed. */
const changesIn = async ({ known }: Ground, tree: string) => {
  // Without a commit the comparison is with the empty tree, whose id git works out from empty
  // input. Every file then counts as added.
  const before = known || (await git(["hash-object", "-t", "tree", "/dev/null"]));
  // A renamed file shows as one deleted and one added.
  const list = await git(["diff-tree", "-r", "--no-renames", "--name-status", before, tree]);
  return list
    .split("\n")
    .filter(Boolean)
    .map((line) => line.replace("\t", " "));
};

test.each([
  { name: "a file", setup: "echo a > made", agent: "true", pushed: [] },
  { name: "a file, the agent another one", setup: "echo a > made", agent: "echo b > own", pushed: ["A own"] },
  { name: "a file, the agent the same", setup: "echo a > made", agent: "echo b >> made", pushed: ["A made"] },
  {
    name: "a folder, the agent a file in it",
    setup: "mkdir docs; echo a > docs/a.md",
    agent: "echo b > docs/b.md",
    pushed: ["A docs/b.md"],
  },
  {
    name: "files that the agent changes and ignores",
    setup: "mkdir lib; echo a | tee .env 'lib/[id]' ':x' > list",
    agent: "echo b | tee .env 'lib/[id]' ':x' > list; printf '%s\\n' .env lib/ :x list > .gitignore",
    pushed: ["A .gitignore", "M list"],
  },
  { name: "a file that the agent removes", setup: "echo a > made", agent: "rm made", pushed: [] },
  {
    name: "odd names",
    setup: "mkdir '[id]'; touch '[id]/a' '*' 'a b' '!c'",
    agent: "touch i",
    pushed: ["A i"],
  },
  { name: "a tracked file", setup: "echo 10 >> list", agent: "true", pushed: [] },
  {
    name: "a tracked file, the agent another one",
    setup: "echo 10 >> list",
    agent: "echo b > own",
    pushed: ["A own"],
  },
  {
    name: "a lock file, which the agent writes anew",
    setup: "echo '{\"a\":1}' > package.json",
    agent: "echo '{\"b\":2}' > package.json",
    pushed: ["M package.json"],
    text: ["package.json", '{"b":2}'],
  },
  {
    name: "the end of a file, the agent its beginning",
    setup: "echo 10 >> list",
    agent: "sed -i 1s/1/one/ list",
    pushed: ["M list"],
    text: ["list", "one\n2\n3\n4\n5\n6\n7\n8\n9"],
  },
  { name: "nothing", setup: "true", agent: "echo b > own; rm list", pushed: ["D list", "A own"] },
  { name: "a tracked file away", setup: "rm list", agent: "echo b > own", pushed: ["A own"] },
  {
    name: "the first files of an empty repository",
    project: "true",
    setup: "echo '{}' > package.json",
    agent: "echo '{\"a\":1}' > package.json; touch index.js",
    pushed: ["A index.js", "A package.json"],
  },
])("the setup changes $name", async ({ project = PROJECT, setup, agent, pushed, text }) => {
  begin(project);
  // The order matters: `known` is taken before the setup and the ground between setup and agent.
  // Taken later, the ground would count the agent's work as the setup's.
  const known = await head();
  shell(setup);
  const ground = await beginAt(git, known);
  shell(agent);
  // First the files as they lie there, before anything is committed; the commit below has to give
  // the same list.
  expect(await changesIn(ground, await carryOver(git, ground, await readFiles(git)))).toEqual(
    pushed.sort(byName),
  );
  // Commits only if something is staged, since git fails on an empty commit and `-e` would end the
  // test.
  shell("git add --all; git diff --cached --quiet || git commit -qm Work");
  const result = await publicHead(git, ground, known);
  // With nothing to push the known commit itself comes back, not a new one without changes.
  if (pushed.length === 0) return expect(result).toBe(known);
  expect(await changesIn(ground, result)).toEqual(pushed.sort(byName));
  expect(await git(["log", "--format=%s %an", "-1", result])).toBe("Work Ada");
  // Start and Work make 2, and in the empty repository Work alone makes 1. A commit with the
  // setup's changes would make it one more.
  expect(await git(["rev-list", "--count", result])).toBe(known ? "2" : "1");
  if (text) expect(await git(["show", `${result}:${text[0]}`])).toBe(text[1]);
});
/**
 * Skips the letter and the space, so the order is that of the paths, as git lists them. The rows
 * use it before this line, but only when the tests run, by which time it is set.
 */
const byName = (one: string, other: string) => (one.slice(2) < other.slice(2) ? -1 : 1);

test("each commit of the agent goes over by itself, and so does its merge", async () => {
  begin(
    `${PROJECT}; git switch -qc other; echo x > theirs; git add .; git commit -qm Theirs; git switch -q main`,
  );
  const known = await head();
  shell("echo 10 >> list");
  const ground = await beginAt(git, known);
  // The remote ref makes the other branch one that others already have.
  shell("echo a > a; git add .; git commit -qm One; git update-ref refs/remotes/origin/other other");
  shell("git merge -q --no-edit other; echo b > b; git add .; git commit -qm Two");
  const result = await publicHead(git, ground, known);
  // The merge and both commits of the agent are there by their own names, with none for the
  // setup's changes.
  expect((await git(["log", "--format=%s", result])).split("\n").sort()).toEqual(
    ["Merge branch 'other'", "One", "Start", "Theirs", "Two"].sort(),
  );
  // `list` isn't here, since only the setup changed it.
  expect(await changesIn(ground, result)).toEqual(["A a", "A b", "A theirs"]);
  // The tip of the other branch is itself part of the result. Had its commit been written anew,
  // the two would meet further back.
  expect(await git(["merge-base", result, "other"])).toBe(await git(["rev-parse", "other"]));
});

test("what others have pushed comes in beneath; only where both have changed the same is there a conflict", async () => {
  begin(PROJECT);
  const known = await head();
  shell("git switch -qc theirs; sed -i 's/5/five/' list; echo '{\"v\":2}' > package.json; echo t > t");
  shell(
    "git add .; git commit -qm Theirs; git switch -q main; echo '{\"setup\":1}' > package.json; echo s > s",
  );
  const ground = await beginAt(git, known);
  shell("echo own > own; sed -i 's/5/FIVE/' list");
  const moved = await moveTo(git, ground, await git(["rev-parse", "theirs"]), "main");
  // package.json was changed by the setup and by others, which is no conflict: theirs is taken.
  // `list` is one, because there the agent's line meets theirs.
  expect(moved.conflicts).toEqual(["list"]);
  expect(shell("cat package.json t s own; grep -c '^<<<<' list")).toBe('{"v":2}\nt\ns\nown\n1');
  // The agent's own version stays readable under this ref, while the file in the folder has
  // conflict marks.
  expect(await git(["show", `${OWN_FILES}:list`])).toBe("1\n2\n3\n4\nFIVE\n6\n7\n8\n9");
  shell("seq 3 > list; git add .; git commit -qm Mine");
  // Compared with the ground after the move, so `t`, which came from others, isn't among the
  // agent's changes.
  expect(await changesIn(moved.ground, await publicHead(git, moved.ground, known))).toEqual([
    "M list",
    "A own",
  ]);
});

// In the first row a merge that follows renamed folders would put the new file into lib. In the
// second a file and a folder both want the name `n`, so the file gets one such as "n~" with a
// suffix.
test.each([
  {
    name: "in a folder that the agent renames",
    theirs: "echo n > src/n",
    agent: "git mv src lib",
    kept: /^src\/n$/m,
  },
  {
    name: "where the agent makes a folder",
    theirs: "echo n > n",
    agent: "mkdir n; echo o > n/o",
    kept: /^n~\w+$/m,
  },
])("a new file of others stays $name", async ({ theirs, agent, kept }) => {
  begin("mkdir src; seq 9 > src/a; seq 20 29 > src/b; git add .; git commit -qm Start");
  const known = await head();
  shell(`git switch -qc theirs; ${theirs}; git add .; git commit -qm Theirs; git switch -q main`);
  const ground = await beginAt(git, known);
  shell(agent);
  const moved = await moveTo(git, ground, await git(["rev-parse", "theirs"]), "main");
  expect(shell("git add .; git ls-files")).toMatch(kept);
  // Under a name of git's making somebody has to look at it.
  expect(moved.conflicts.join("\n")).toMatch(kept.source.includes("~") ? kept : /^$/);
});

// Both setups make git overlook files: in the first lib isn't in the folder, in the second changes
// to two files are flagged to be ignored. Neither may lead to lost work or to a file that seems
// deleted.
test.each([
  {
    name: "checks out only some folders",
    setup: "git sparse-checkout set src",
    agent: "echo b > src/a; mkdir web; echo b > web/b",
    pushed: ["M src/a", "A web/b"],
  },
  {
    name: "hides its changes from git",
    setup: "git update-index --assume-unchanged src/a; git update-index --skip-worktree list; seq 8 > list",
    agent: "echo b > src/a; echo 9 >> list; echo ten >> list",
    pushed: ["M list", "M src/a"],
  },
])("a setup that $name keeps neither the agent's nor others' work back", async ({ setup, agent, pushed }) => {
  begin("mkdir src lib; seq 9 | tee list src/a > lib/a; git add .; git commit -qm Start");
  const known = await head();
  // Others put a 0 at the top of `list` and lib/a, far from the lines that setup and agent change,
  // so that both sides fit together.
  shell("git switch -qc theirs; seq 0 9 | tee list > lib/a; git commit -qam Theirs; git switch -q main");
  shell(setup);
  const ground = await beginAt(git, known);
  shell(agent);
  expect(await changesIn(ground, await carryOver(git, ground, await readFiles(git)))).toEqual(pushed);
  const moved = await moveTo(git, ground, await git(["rev-parse", "theirs"]), "main");
  expect(moved.conflicts).toEqual([]);
  // The list is the same as before the move. In the first row lib/a would show up here if its
  // absence were taken for a deletion.
  expect(await changesIn(moved.ground, await carryOver(git, moved.ground, await readFiles(git)))).toEqual(
    pushed,
  );
  expect(shell("tail -1 src/a")).toBe("b");
});

test.each([
  ["its commits", "echo a > a; git add .; git commit -qm A", "A"],
  ["nothing", "true", "none"],
])(
  "an agent that went elsewhere and left %s on a branch loses none to others' there",
  async (_, agent, kept) => {
    begin(
      `${PROJECT}; git switch -qc theirs; echo t > t; git add .; git commit -qm Theirs; git switch -q main`,
    );
    const known = await head();
    shell("echo 10 >> list");
    const ground = await beginAt(git, known);
    // The agent starts a new branch at the known commit and leaves main behind, with its commit A
    // or with nothing of its own.
    shell(`${agent}; git switch -qc fix ${known}; echo b > b`);
    await moveTo(git, ground, await git(["rev-parse", "theirs"]), "main");
    // The agent's file and that of others are both in the folder. The commit left on main is still
    // reachable as main-before, a branch that isn't made when there is nothing to keep.
    expect(shell("ls b t; git log -1 --format=%s main-before 2> /dev/null || echo none")).toBe(
      `b\nt\n${kept}`,
    );
  },
);

test.each([
  ["writes the newest one anew", "echo b > b; git add .; git commit -q --amend --no-edit", ["A b"]],
  ["takes it back", "git reset -q --hard HEAD~1; echo b > b; git add .; git commit -qm B", ["D a", "A b"]],
  [
    "makes one of all",
    "git reset -q --soft HEAD~1; echo b > b; git add .; git commit -q --amend --no-edit",
    ["A b"],
  ],
])("an agent that %s changes no commit of the branch that its own began at", async (_, agent, pushed) => {
  // The newest commit is on the remote branch already, so the agent rewrites something that others
  // have.
  begin(`${PROJECT}; echo a > a; git add .; git commit -qm A; git update-ref refs/remotes/origin/main main`);
  const known = await head();
  const ground = await beginAt(git, known);
  shell(agent);
  // Others may have pushed it to the run's own branch, too.
  for (const base of [known, await git(["rev-parse", `${known}~1`])]) {
    const result = await publicHead(git, ground, base);
    expect(await changesIn(ground, result)).toEqual(pushed);
    // The known commit has to remain an ancestor. An amended commit thus becomes a further one on
    // top, and taking A back becomes a commit that deletes `a`.
    expect(await git(["merge-base", known, result])).toBe(known);
  }
});

test.each([
  { name: "amends", agent: "echo b > b; git add .; git commit -q --amend --no-edit", pushed: ["A b"] },
  {
    name: "rebases",
    agent: "git rebase -q origin/target; echo b > b; git add .; git commit -qm B",
    pushed: ["A b", "A t"],
  },
  { name: "takes a commit back", agent: "git reset -q --hard HEAD~1", pushed: ["D a"] },
  { name: "only looks at an earlier commit", agent: "git checkout -q HEAD~1", pushed: [] },
  {
    name: "has committed and then looks at an earlier commit",
    agent: "echo b > b; git add .; git commit -qm B; git checkout -q HEAD~1~1",
    pushed: ["A b"],
  },
  {
    name: "goes on from an earlier commit",
    agent: "git checkout -q HEAD~1; echo b > b; git add .; git commit -qm B",
    pushed: ["A b"],
  },
])(
  "an agent that $name does to its branch what it meant, and to others' by a further commit",
  async (one) => {
    // main and target part after Start: main goes on with A and target with T, and the remote has
    // both.
    const branches = `${PROJECT}; git switch -qc target; echo t > t; git add .; git commit -qm T; git switch -q main;
    echo a > a; git add .; git commit -qm A; for b in main target; do git update-ref refs/remotes/origin/$b $b; done`;
    // Each agent works once without and once with a commit of the setup beneath it. "HEAD~1~1"
    // then becomes "HEAD~2~1", and both lead from B to Start.
    for (const setup of ["true", "echo 10 >> list"]) {
      // Its way back is one commit longer where the setup has one.
      const agent = setup === "true" ? one.agent : one.agent.replace("HEAD~1", "HEAD~2");
      for (const isOwn of [true, false]) {
        begin(branches);
        const known = await head();
        shell(setup);
        const ground = await beginAt(git, known);
        shell(agent);
        // An agent that has only looked at an earlier commit is brought back first, or that older
        // state would pass for its work.
        await comeBack(git, ground.start, "main");
        // One before T is Start, where the two branches part.
        const theirs = await git(["rev-parse", "target~1"]);
        const result = await publicHead(git, { ...ground, theirs }, isOwn ? theirs : null);
        // The files are the same in both cases and only the history differs. On its own branch the
        // run may replace commits; otherwise the known one has to stay an ancestor.
        expect(await changesIn(ground, result), `${setup}, own: ${isOwn}`).toEqual(one.pushed);
        if (!isOwn) expect(await git(["merge-base", known, result])).toBe(known);
      }
    }
  },
);
