/*
 * Runs real git commands as an agent's work and checks that lines arriving from other people's
 * commits aren't put down to the agent. The first test has a colleague push while the agent edits
 * and pulls, then undoes the agent's part and compares the files line by line. The second follows
 * one conflicting merge through abort, solution and commit.
 */
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { changesByFile } from "../../src/agents/undo/agentEdits.ts";
import { planWayBack } from "./takeBack.ts";
import { agentRuns, base, changesOf, file, git, kept, sh, takeNotes, withFolder } from "./testing/folder.ts";
import { randomFrom } from "./testing/writers.ts";

withFolder();

test("what git brings from others' commits is no work of the agent whose command fetched it", async () => {
  // The user's uncommitted line has to survive each pull, so all of them stash, by themselves or
  // by hand, and then merge or rebase.
  const PULLS = [
    "git pull -q --no-rebase --no-edit --autostash",
    "git pull -q --rebase --autostash",
    "git stash -q; git pull -q --rebase; git stash pop -q",
    "git stash -q; git reset -q --hard; git pull -q --no-rebase --no-edit; git stash pop -q",
  ];
  const colleague = path.join(base, "colleague");
  const commit = "git -c user.name=B -c user.email=b@b.c commit -q";
  const names = ["a.txt", "b.txt"];
  for (const name of names) await sh(`seq 0 59 > ${name}`);
  git("commit", "-qam", "numbers");
  await sh(`git clone -q --bare . ../shared.git; git clone -q ../shared.git "${colleague}"`);
  git("remote", "add", "origin", "../shared.git");
  git("fetch", "-q");
  const branch = git("branch", "--show-current").trim();
  // A plain `git pull` needs an upstream branch to know what to fetch.
  git("branch", "-qu", `origin/${branch}`);
  for (let seed = 1; seed <= 10; seed++) {
    const random = randomFrom(seed);
    const below = (limit: number) => Math.floor(random() * limit);
    // Each run starts from what is shared by now, and the uncommitted lines of the run before are
    // dropped.
    git("fetch", "-q");
    git("reset", "-q", "--hard", `origin/${branch}`);
    const expected = Object.fromEntries(
      names.map((name) => [name, readFileSync(file(name), "utf8").split("\n")]),
    );
    const notes = takeNotes();
    // Each has lines of their own.
    const edit = (by: number) => {
      const name = names[below(2)] as string;
      const line = 2 + 12 * below(5) + 4 * by;
      const text = `${["agent", "theirs", "mine"][by]} ${seed} ${below(1000)}`;
      // The agent's lines are left out of `expected`, as undoing has to bring back what stood
      // there.
      if (by > 0) (expected[name] as string[])[line] = text;
      return `sed -i '${line + 1}s/.*/${text}/' ${name}`;
    };
    await sh(edit(2));
    for (let count = 2 + below(3); count > 0; count--) {
      const commands = [edit(0)];
      if (random() < 0.7) {
        execFileSync("sh", ["-c", `git pull -q; ${edit(1)}; ${commit} -am theirs; git push -q`], {
          cwd: colleague,
        });
        commands.push(PULLS[below(PULLS.length)] as string);
      }
      // The pull comes before or after the edit, and in one command or two. In one, a single
      // before and after holds both the agent's line and the colleague's.
      if (random() < 0.5) commands.reverse();
      await agentRuns(notes, ...(random() < 0.5 ? [commands.join(" && ")] : commands));
    }
    expect(notes.unclear, `seed ${seed}`).toEqual([]);
    for (const { path: name, changes } of changesByFile(notes.events, "")) {
      const { to, clashes } = await planWayBack(file(name), changes, kept);
      const text = (await kept.read(to ?? ""))?.toString();
      expect([clashes, text], `${name}, seed ${seed}`).toEqual([false, expected[name]?.join("\n")]);
    }
  }
});

test("what a merge brings is no work of the agent, before it is committed and afterwards", async () => {
  git("checkout", "-qb", "other");
  await sh(
    "echo theirs > a.txt; echo theirs > b.txt; echo theirs > new.txt; git add -A; git commit -qm theirs",
  );
  git("checkout", "-q", "-");
  await sh("echo ours > a.txt; git commit -qam ours");
  // Both sides changed a.txt, so the merge stops with a conflict and fails; `|| true` keeps the
  // command itself from failing.
  const merge = "git merge other || true";
  const told = async (command: string) => (await changesOf(() => sh(command))).changes;
  expect(await told(merge)).toEqual({});
  expect(await told("git merge --abort")).toEqual({});
  expect(await told(merge)).toEqual({});
  // Solving the conflict is the agent's work. The text before holds git's conflict marks, so it
  // isn't spelled out.
  expect(await told("echo both > a.txt; git add a.txt")).toEqual({ "a.txt": [expect.anything(), "both\n"] });
  // The commit moves within the command, yet only the appended line counts: b.txt starts from the
  // merged "theirs", and new.txt isn't told of at all.
  expect(await told("git commit -qm merged; echo 2 >> b.txt")).toEqual({
    "b.txt": ["theirs\n", "theirs\n2\n"],
  });
});
