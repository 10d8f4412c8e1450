/*
 * Runs shell commands in a folder under git and compares what the recorder tells with what was
 * done there. Most tests pass an action to `changesOf`, which gives `changes`, the texts of each
 * path in order with null for no file, and `unclear`, the paths named without a diff. What a test
 * does outside such an action stands for the user, and `save` stands for the editor. The tests
 * share the folder, the recorder and the recorder's own files under `base`; `startRecorder` plays
 * the part of a new process. Within a test the steps build on each other, so their order matters.
 */
import { execFileSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import type { SessionEventFields } from "../../src/lib/sessionEvents.ts";
import { writeFileAtomic } from "../../system/atomicFile.ts";
import {
  AGENT,
  base,
  changesOf,
  file,
  git,
  kept,
  recorder,
  root,
  save,
  sh,
  startRecorder,
  takeNotes,
  toldBy,
  withFolder,
} from "./testing/folder.ts";

withFolder();

test("a command's changes are those that it made, whoever had changed the file before", async () => {
  writeFileSync(file("b.txt"), "b, by me\n");
  writeFileSync(file("mine.txt"), "mine\n");
  // The command also writes out/x, which is expected in neither list: `out` is ignored for as long
  // as .gitignore is there.
  const command =
    "echo 1 > a.txt; sed -i s/me/you/ b.txt; mkdir n out; echo c > n/c.txt; echo > out/x; rm mine.txt";
  expect(await changesOf(() => sh(command))).toEqual({
    changes: {
      "a.txt": ["a\n", "1\n"],
      "b.txt": ["b, by me\n", "b, by you\n"],
      "n/c.txt": [null, "c\n"],
      "mine.txt": ["mine\n", null],
    },
    unclear: [],
  });
  // Written between two commands, so a.txt must be missing from the next result. A command is
  // compared with a look taken when it begins, not with the end of the one before.
  writeFileSync(file("a.txt"), "mine now\n");
  // Only the mode of b.txt changes, so it is told with the same text on both sides. Staging adds
  // nothing, since it leaves the files as they are.
  expect(await changesOf(() => sh("mv n/c.txt d.txt; chmod +x b.txt; git add -A"))).toEqual({
    changes: {
      "n/c.txt": ["c\n", null],
      "d.txt": [null, "c\n"],
      "b.txt": ["b, by you\n", "b, by you\n"],
    },
    unclear: [],
  });
});

// The second row commits everything within the same command. The result must be the same, though
// git then has nothing left to report as changed.
test.each(["", "; git add -A; git commit -qm all"])(
  "what a command only brings to light is named: that isn't its work%s",
  async (commit) => {
    await sh("mkdir lib; mv b.txt lib; git add -A; git commit -qm lib");
    // Three files that exist before the command and that a look at the folder doesn't cover: one
    // ignored, one in a repository of its own, one outside.
    await sh("echo secret > out; git init -q nested; echo 1 > nested/x; echo 1 > ../outside");
    // Each of the first three steps uncovers one of them: without .gitignore `out` shows up,
    // without nested/.git its file x does, and `inside` comes from elsewhere. Moving lib is
    // different: its text was known before, so both ends of the move are told as changes.
    const command = "rm -r .gitignore nested/.git; mv ../outside inside; echo new > new.txt; mv lib src";
    const { changes, unclear } = await changesOf(() => sh(command + commit));
    expect(unclear.sort()).toEqual(["inside", "nested/x", "out"]);
    expect(Object.keys(changes).sort()).toEqual([".gitignore", "lib/b.txt", "new.txt", "src/b.txt"]);
  },
);

test("thousands of new files are named by their folder, and hide nothing else", async () => {
  // The 2100 files lie in modules/x, but the name expected is that of the topmost new folder.
  const install =
    "mkdir -p modules/x; i=0; while [ $i -lt 2100 ]; do echo $i > modules/x/$i.js; i=$((i+1)); done";
  const { changes, unclear } = await changesOf(() => sh(`${install}; echo 1 > a.txt; echo lock > lock.json`));
  expect([changes, unclear]).toEqual([
    { "a.txt": ["a\n", "1\n"], "lock.json": [null, "lock\n"] },
    ["modules/"],
  ]);
  // The new folder was there when this command began, so it isn't named a second time.
  expect(await changesOf(() => sh("echo 2 > a.txt"))).toEqual({
    changes: { "a.txt": ["1\n", "2\n"] },
    unclear: [],
  });
});

test("a folder of thousands of new files is removed as a whole, or not at all", async () => {
  // Gives 2600 files of one line each, with names of x and four letters. Git has never been told
  // of them, so their texts could only come from the look before the command.
  await sh("mkdir -p new; cd new; seq 2600 | split -l 1 -a 4 -");
  const { changes, unclear } = await changesOf(() => sh("rm -r new; rm b.txt"));
  expect([changes, unclear]).toEqual([{ "b.txt": ["b\n", null] }, ["new/"]]);
});

// A moved file counts twice, as gone from old/ and as new in new/: 510 files make 1020 changes.
// With 2100 there is no diff at all and both folders are named, so that nobody sees half of a
// move.
test.each([
  [510, 1020, []],
  [2100, 0, ["new/", "old/"]],
])(
  "a folder with %i files is moved whole or not at all",
  async (count, told, named) => {
    await sh(`mkdir old; cd old; seq ${count} | split -l 1 -a 4 -`);
    git("add", "-A");
    git("commit", "-qm", "many");
    const { changes, unclear } = await changesOf(() => sh("mv old new"));
    expect([Object.keys(changes).length, unclear.sort()]).toEqual([told, named]);
  },
  300_000,
);

test("a file that is too large to be read is moved whole", async () => {
  // 21 MiB. Both names must turn up as unclear: a diff for one end alone would look like a
  // deletion or a new file.
  writeFileSync(file("large"), Buffer.alloc(21 * 1024 * 1024));
  git("add", "-A");
  git("commit", "-qm", "large");
  const { changes, unclear } = await changesOf(() => sh("mv large moved; rm b.txt"));
  expect([changes, unclear.sort()]).toEqual([{ "b.txt": ["b\n", null] }, ["large", "moved"]]);
});

test("a command that edits hundreds of files has changed them all", async () => {
  await sh("seq 510 | split -l 1 -a 4 -");
  git("add", "-A");
  git("commit", "-qm", "many");
  // With 510 files the four letters run from aaaa to aatp, so the pattern xa* takes in all of
  // them.
  const { changes, unclear } = await changesOf(() => sh("for file in xa*; do echo >> $file; done"));
  expect([Object.keys(changes).length, unclear]).toEqual([510, []]);
}, 300_000);

test("commits and branches are no changes of files", async () => {
  git("checkout", "-qb", "other");
  writeFileSync(file("a.txt"), "other\n");
  git("commit", "-qam", "other");
  // Not committed, and the same in both branches until now, so git carries it along to the other
  // branch.
  writeFileSync(file("b.txt"), "half\n");
  // This puts a.txt back from "other\n" to "a\n" on disk, yet nothing is told, as both texts are
  // committed ones. The name of the first branch depends on git's settings, hence the two tries.
  expect(await changesOf(() => sh("git checkout -q main 2>/dev/null || git checkout -q master"))).toEqual({
    changes: {},
    unclear: [],
  });
  const commit = "git commit -qam half";
  expect(await changesOf(() => sh(commit))).toEqual({ changes: {}, unclear: [] });
  expect((await changesOf(() => sh("echo new > b.txt"))).changes).toEqual({ "b.txt": ["half\n", "new\n"] });
});

test("what a command changes and commits at once is known, and what others had committed isn't its own", async () => {
  const commit = "git add -A; git commit -qm";
  git("checkout", "-qb", "other");
  await sh(`echo theirs > b.txt; ${commit} theirs`);
  git("checkout", "-q", "-");
  // The command's own `git add -A` commits this file too. That doesn't make it the command's work.
  writeFileSync(file("mine.txt"), "mine\n");
  // a.txt is committed as "1\n" on the way and ends as "1\n2\n" without a commit. One change is
  // expected, from the text at the start to the one at the end.
  const both = `echo 1 > a.txt; ${commit} one; echo new > new.txt; ${commit} two; echo 2 >> a.txt`;
  const made = { "a.txt": ["a\n", "1\n2\n"], "new.txt": [null, "new\n"] };
  expect(await changesOf(() => sh(both))).toEqual({ changes: made, unclear: [] });

  git("checkout", "-q", "a.txt");
  // Amending puts another commit in the place of the last one, so the head at the end doesn't
  // descend from the head at the start.
  const amend = `rm new.txt; echo c > c.txt; ${commit} three --amend`;
  expect((await changesOf(() => sh(amend))).changes).toEqual({
    "new.txt": ["new\n", null],
    "c.txt": [null, "c\n"],
  });
  // The text before is the one committed on the other branch: b.txt goes from "theirs\n", though
  // "b\n" lay on disk when the command began. mine.txt and c.txt vanish with the checkout and
  // aren't told.
  const elsewhere = `git checkout -q other; echo 1 >> b.txt; ${commit} four; echo 3 > a.txt`;
  expect((await changesOf(() => sh(elsewhere))).changes).toEqual({
    "b.txt": ["theirs\n", "theirs\n1\n"],
    "a.txt": ["a\n", "3\n"],
  });
  // Moves the branch and the index back but leaves the files, so b.txt now differs from the head
  // without having changed.
  expect(await changesOf(() => sh("git reset -q HEAD~1"))).toEqual({ changes: {}, unclear: [] });

  rmSync(file(".git"), { recursive: true });
  git("init", "-q");
  // Here the look before the command finds a repository without any commit. The other files get
  // committed along with new.txt, but they were there already.
  expect((await changesOf(() => sh(`echo 5 > new.txt; ${commit} first`))).changes).toEqual({
    "new.txt": [null, "5\n"],
  });
});

test("a command's changes are known after git was killed at a look", async () => {
  // Does nothing but make the recorder leave its files in `indexes`, for which the locks are then
  // made.
  await changesOf(() => sh("true"));
  const indexes = path.join(base, "indexes");
  // Git refuses to write an index while a file of the same name with .lock beside it exists, and a
  // killed git leaves that file behind.
  for (const name of readdirSync(indexes)) writeFileSync(path.join(indexes, `${name}.lock`), "");
  startRecorder();
  expect(await changesOf(() => sh("echo 1 > a.txt"))).toEqual({
    changes: { "a.txt": ["a\n", "1\n"] },
    unclear: [],
  });
});

describe("what a command has changed when its process is killed", () => {
  // The recorder finds running work by the identity of this object, and the name of the notes file
  // ends with its name.
  const owner = { name: "session" };
  let notesFile = "";
  let end: () => void;
  let cut: Promise<void>;

  beforeEach(async () => {
    const ended = new Promise<void>((resolve) => {
      end = resolve;
    });
    writeFileSync(file("mine.txt"), "mine\n");
    // Goes on as soon as the files are written, while the command itself stays unfinished until
    // `end` is called.
    await new Promise<void>((cutOff) => {
      const endless = async () => {
        await sh("echo 1 > a.txt; echo 2 >> mine.txt; rm b.txt; echo new > new.txt");
        // Follows the command's own write, so a.txt must be told as going to "1\n" and no further.
        await save("a.txt", "1\nby the user\n");
        cutOff();
        await ended;
      };
      // Not awaited here: it can't settle before `end` is called, and the tests need it still
      // open.
      cut = recorder.during(root, owner, takeNotes(), endless);
    });
    startRecorder();
    const names = readdirSync(path.join(base, "indexes"));
    notesFile = path.join(base, "indexes", names.find((name) => name.endsWith(owner.name)) ?? "none");
  });
  // Here the process lives on: it would note what later tests write.
  afterEach(() => {
    end();
    return cut;
  });

  test("is told once by the next one, however late, without what others did", async () => {
    // One hour on. Only the date is faked, so that timers still fire. What counts is when the
    // files changed, not when the telling happens.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 3_600_000 });
    onTestFinished(() => void vi.useRealTimers());
    const known = readFileSync(notesFile);
    const told: SessionEventFields<"diff">[] = [];
    // Hands over what was told before and then adds what is new, as a thread's record would grow.
    const tell = () =>
      toldBy(async (notes) => {
        expect(await recorder.tellCut(root, owner, { told, isWaitedFor: true }, notes)).toBe(true);
        for (const event of notes.events) if (event.type === "diff") told.push(event);
      });
    // The user's line in a.txt is left out, and mine.txt starts from the text that the user had
    // given it.
    expect(await tell()).toEqual({
      changes: {
        "a.txt": ["a\n", "1\n"],
        "mine.txt": ["mine\n", "mine\n2\n"],
        "b.txt": ["b\n", null],
        "new.txt": [null, "new\n"],
      },
      unclear: [],
    });
    expect(existsSync(notesFile)).toBe(false);
    // Killed again, right behind the telling.
    writeFileSync(notesFile, known);
    // The same four changes are found again, but each matches an earlier diff in path, before and
    // after, and is dropped.
    expect(await tell()).toEqual({ changes: {}, unclear: [] });
  });

  // In the first row the work counts as shared, so nothing can be told for certain. In the second
  // the notes are dated 60 seconds back; with the 10 seconds of grace the limit lies 50 seconds
  // ago, and the files were written after it.
  test.each([
    ["while nobody waited for it", false, 0],
    ["and the user may have been at work since", true, 60],
  ])("is only named, %s", async (_, isWaitedFor, secondsAgo) => {
    const killedAt = Date.now() / 1000 - secondsAgo;
    utimesSync(notesFile, killedAt, killedAt);
    const { changes, unclear } = await toldBy((notes) =>
      recorder.tellCut(root, owner, { told: [], isWaitedFor }, notes),
    );
    expect(changes).toEqual({});
    expect(unclear.sort()).toEqual(["a.txt", "b.txt", "mine.txt", "new.txt"]);
  });
});

test("what the editor saves while a command runs is the user's", async () => {
  const { changes } = await changesOf(async () => {
    await sh("echo 1 >> a.txt");
    await save("a.txt", "a\n1\nmine\n");
    await save("b.txt", "mine\n");
    await save("out", "ignored\n");
    await sh("echo 2 >> a.txt");
  });
  // Two diffs in a row, from "a\n" to "a\n1\n" and from "a\n1\nmine\n" to the end. The step
  // between the second and the third text is the user's and belongs to neither. b.txt and out were
  // only saved by the editor, so they are missing.
  expect(changes).toEqual({ "a.txt": ["a\n", "a\n1\n", "a\n1\nmine\n", "a\n1\nmine\n2\n"] });
});

test("however often the editor saves while a command runs, little is noted", async () => {
  // 10,000 characters. Fifty saves noted in full would come to more than 500,000, and the limit
  // below is 30,000.
  const text = "mine\n".repeat(2000);
  let noted = 0;
  await recorder.during(root, { name: "typing" }, takeNotes(), async () => {
    for (let count = 0; count < 50; count++) await save("b.txt", `${text}${count}\n`);
    const names = readdirSync(path.join(base, "indexes")).filter((name) => name.endsWith("typing"));
    // Read while the command still runs, since its end writes the notes anew.
    noted = statSync(path.join(base, "indexes", names[0] ?? "")).size;
  });
  expect(noted).toBeLessThan(3 * text.length);
});

test("what the user does to files while a command runs is in doubt, and nothing else", async () => {
  writeFileSync(file("b.txt"), "half\n");
  const { changes, unclear } = await changesOf(async () => {
    // Done before the user's action begins, so the doubt must not reach a.txt.
    await sh("echo 1 > a.txt");
    await recorder.duringUserAction(root, () => sh("git restore b.txt; mv .gitignore moved"));
  });
  expect([changes, unclear.sort()]).toEqual([{ "a.txt": ["a\n", "1\n"] }, [".gitignore", "b.txt", "moved"]]);

  // Begun before the command, or gone on after it.
  let end = () => {};
  const ended = new Promise<void>((resolve) => (end = resolve));
  // Not awaited, as it would wait for `end`. No command is at work yet, so the action takes no
  // look of its own: it is given the first look of the next command.
  const action = recorder.duringUserAction(root, () => ended);
  expect(await changesOf(() => sh("echo 2 > a.txt"))).toEqual({ changes: {}, unclear: ["a.txt"] });
  end();
  await action;
  // The doubt ends with the action. The text that was in doubt is simply where the next change
  // starts.
  expect((await changesOf(() => sh("echo 3 > a.txt"))).changes).toEqual({ "a.txt": ["2\n", "3\n"] });
});

test("what the editor saved before the user did something else with files is the user's", async () => {
  const { changes, unclear } = await changesOf(async () => {
    await sh("echo 1 >> a.txt");
    await save("a.txt", "a\n1\nmine\n");
    // Whatever was changed a moment ago is read again anyway.
    await pause(50);
    await recorder.duringUserAction(root, () => sh("mv b.txt c.txt"));
  });
  expect([changes, unclear.sort()]).toEqual([{ "a.txt": ["a\n", "a\n1\n"] }, ["b.txt", "c.txt"]]);
});

test("what is being saved at the moment of a look isn't told as a new file", async () => {
  // In one, it lies where git doesn't look.
  rmSync(file(".git"), { recursive: true });
  let finish = () => {};
  const isFinished = new Promise<void>((resolve) => (finish = resolve));
  let saved = Promise.resolve();
  // The save is held back after its text is written and before it replaces b.txt, so the look at
  // the end meets the unfinished file.
  const told = await changesOf(async () => {
    const isWritten = new Promise<void>((resolve) => {
      const beforeReplacing = () => {
        resolve();
        return isFinished;
      };
      saved = writeFileAtomic(file("b.txt"), "mine\n", { beforeReplacing });
    });
    await isWritten;
  });
  // Only now may the save go on. Earlier, b.txt itself could have changed before the look.
  finish();
  await saved;
  expect(told).toEqual({ changes: {}, unclear: [] });
});

test("commands of one agent that overlap are told once, whichever ends first", async () => {
  const notes = takeNotes();
  // The same owner each time, so the three calls share one piece of work, and each end tells what
  // has changed since the last look.
  const during = (action: () => Promise<void>) => recorder.during(root, AGENT, notes, action);
  const append = (line: number) => sh(`echo ${line} >> a.txt`);
  await during(async () => {
    await append(1);
    const go = Promise.withResolvers<void>();
    const second = during(() => go.promise.then(() => append(3)));
    const third = during(() => second.then(() => append(4)));
    await append(2);
    go.resolve();
    await third;
    await append(5);
  });
  expect(notes.unclear).toEqual([]);
  // Before and after of each diff in turn, as names under which the contents are kept.
  const states = notes.events.flatMap((event) => (event.type === "diff" ? [event.before, event.after] : []));
  const texts = await Promise.all(states.map(async (name) => (await kept.read(name ?? ""))?.toString()));
  expect([texts[0], texts.at(-1)]).toEqual(["a\n", "a\n1\n2\n3\n4\n5\n"]);
  // Each goes on from the one before.
  expect(states.slice(2).filter((_, index) => index % 2 === 0)).toEqual(
    states.slice(1, -1).filter((_, index) => index % 2 === 0),
  );
});

test("beside any number of new files, a command's changes are known", async () => {
  // The first number is part of the file names, so the second batch doesn't overwrite the first.
  // The batches have 2501 and 11,001 files.
  const install = (from: number, to: number) =>
    sh(`mkdir -p modules; cd modules; seq ${from} ${to} | split -l 1 -a 4 - ${from}-`);
  for (const count of [2500, 11_000]) {
    await install(count, 2 * count);
    const { changes, unclear } = await changesOf(() => sh("echo 1 > a.txt; echo new > new.txt"));
    expect([changes, unclear]).toEqual([{ "a.txt": ["a\n", "1\n"], "new.txt": [null, "new\n"] }, []]);
    // Puts both files back, so that the second round starts from the same state.
    await sh("git restore a.txt; rm new.txt");
  }
});

describe("of two agents' commands at the same time", () => {
  /** A long command in `root`, beside which another one writes in a folder of its own. */
  const bothIn = async (folder: string) => {
    // Resolved within the action, thus after the outer command's first look. The inner write can't
    // slip in before it.
    const begun = Promise.withResolvers<void>();
    const written = Promise.withResolvers<void>();
    const inner = takeNotes();
    const [outer] = await Promise.all([
      changesOf(() => {
        begun.resolve();
        return written.promise;
      }),
      begun.promise
        .then(() => recorder.during(folder, {}, inner, () => sh(`echo 1 > "${folder}/a.txt"`)))
        .finally(written.resolve),
    ]);
    return { outer, inner: { told: inner.events.length, unclear: inner.unclear } };
  };

  test.each([
    ["the same folder", "."],
    ["a folder within", "app"],
    ["the same folder by another name", "../link"],
    ["a folder within by another name", "../link/app"],
    ["a folder within to which a link leads", "../app"],
  ])("nobody can tell what each has changed in %s", async (_, name) => {
    await sh(
      "mkdir app; echo 0 > app/a.txt; git add -A; git commit -qm app; ln -s work ../link; ln -s work/app ..",
    );
    // The inner command names the file by the way it was given, the outer one by its real place:
    // for ../link/app that is ../link/app/a.txt and app/a.txt.
    const changed = path.join(name, "a.txt");
    const real = name.endsWith("app") ? "app/a.txt" : "a.txt";
    expect(await bothIn(file(name))).toEqual({
      outer: { changes: {}, unclear: [real] },
      inner: { told: 0, unclear: [changed] },
    });
  });

  test("each one's are known where one has a copy of the project, though that lies within", async () => {
    // A worktree has files of its own, so the two folders don't share any. The exclusion keeps the
    // copy from counting as new files of the outer one.
    await sh("echo /copies >> .git/info/exclude; git worktree add -q copies/one");
    expect(await bothIn(file("copies/one"))).toEqual({
      outer: { changes: {}, unclear: [] },
      inner: { told: 1, unclear: [] },
    });
  });
});

test("what changes while a command goes on in the background is named, unless somebody known did it", async () => {
  const agent = { isBusy: false };
  const unclear: string[][] = [];
  // Keeps each call as a list of its own, so that the test can also see when something was named.
  const notes = { ...takeNotes(), onUnclear: (paths: string[]) => void unclear.push(paths.sort()) };
  const command = (text: string) => recorder.during(root, agent, notes, () => sh(text));
  const turn = (work: () => Promise<void>) => recorder.duringTurn(root, agent, notes, work);
  await turn(async () => {
    await sh("echo mine > mine.txt");
    await command("echo 0 > c.txt");
    await sh("echo mine > b.txt");
    // From here on a command that ends leaves a look behind, and whatever changes after that look
    // is nobody's until somebody is known to have done it.
    agent.isBusy = true;
    await command("echo 1 > c.txt");
    // gen.txt and c.txt are to be named. The touched files keep their text and are not.
    await sh("echo 1 > gen.txt; echo 2 > c.txt; touch mine.txt b.txt; mkdir app");
    await recorder.during(file("app"), {}, takeNotes(), () => sh("echo another agent > app/x"));
    await save("a.txt", "mine\n");
    // The unattended changes are named as this command begins, which gives the first list. What it
    // writes itself is no part of that.
    await command("echo 1 > d.txt");
    // No further command follows, so the end of the turn names this one.
    await sh("echo 2 > gen.txt");
  });
  expect(unclear).toEqual([["c.txt", "gen.txt"], ["gen.txt"]]);
  // Between two turns. The next turn begins with a fresh look because the agent is still busy, so
  // this change isn't named.
  await sh("echo 3 > gen.txt");
  await turn(() => sh("echo 2 > d.txt"));
  expect(unclear.slice(2)).toEqual([["d.txt"]]);
});

test("without git, an agent's changes are known as well", async () => {
  rmSync(file(".git"), { recursive: true });
  // Changes no text, but puts a.txt on the list of files to look at. The others must be followed
  // all the same.
  await recorder.edit(root, file("a.txt"), { before: "a\n", after: "a\n" }, takeNotes(), async () => {});
  await sh("git init -q nested; echo mine > nested/x; echo secret > out");
  const command =
    "echo 1 > a.txt; rm b.txt; echo c > c.txt; echo 2 > nested/x; echo 2 > out; mkdir -p app/node_modules/y; echo > app/node_modules/y/z";
  const changes = { "a.txt": ["a\n", "1\n"], "b.txt": ["b\n", null], "c.txt": [null, "c\n"] };
  // nested/x belongs to a repository of its own, and .gitignore still counts without git, so
  // neither that file nor `out` is told. What lies in node_modules is left out too.
  expect(await changesOf(() => sh(command))).toEqual({ changes, unclear: [] });
  expect(existsSync(file(".git"))).toBe(false);
  // The look before finds no repository and the look after does. Adding a.txt and c.txt must not
  // make them appear as new.
  expect((await changesOf(() => sh("git init -q; git add a.txt c.txt; echo 2 > c.txt"))).changes).toEqual({
    "c.txt": ["c\n", "2\n"],
  });
});

test("at home, where all programs write, only what an agent has edited is followed", async () => {
  vi.stubEnv("HOME", root);
  onTestFinished(() => void vi.unstubAllEnvs());
  rmSync(file(".git"), { recursive: true });
  // The edit is what makes a.txt known here. b.txt, changed by the same command, was never edited
  // and stays out.
  await recorder.edit(root, file("a.txt"), { before: "a\n", after: "a\n" }, takeNotes(), async () => {});
  expect((await changesOf(() => sh("echo 1 > a.txt; echo 1 > b.txt"))).changes).toEqual({
    "a.txt": ["a\n", "1\n"],
  });
});

test("what a command changes in the repository, but beside the folder, is named", async () => {
  await sh("mkdir app; echo 1 > app/x; git add -A");
  git("commit", "-qm", "app");
  // Changed before the command, so it must not be named with a.txt.
  writeFileSync(file("b.txt"), "mine\n");
  const notes = takeNotes();
  await recorder.during(file("app"), AGENT, notes, () => sh("echo 2 > app/x; echo lock > a.txt"));
  expect(notes.events).toEqual([expect.objectContaining({ type: "diff", path: "app/x" })]);
  expect(notes.unclear).toEqual(["a.txt"]);
});

test("git is asked in the repositories within, and starts nothing of those that came there", async () => {
  await sh("git init -q one/two; git init -q one/two/three; git init -q four; mkdir five; ln -s . link");
  // Of these four entries only the last leads to a repository within. The others lead back to the
  // folder itself or out of it.
  const names = [".", "link", "one/../..", "one/two"].map(
    (name) => `[submodule "${name}"]\npath = ${name}\n`,
  );
  writeFileSync(file(".gitmodules"), names.join(""));
  // Git runs the program in this setting when it looks for changed files. The file `ran` would
  // show that it had.
  git("-C", "four", "config", "core.fsmonitor", "touch ../ran; false");
  const look = (folder: string) => recorder.during(folder, AGENT, takeNotes(), async () => {});
  await look(root);
  // Only the nearest ones are listed: one/two/three is left to a look at one/two.
  expect(recorder.repositoriesIn(root)).toEqual([file("four"), file("one/two")]);
  await look(file("four"));
  expect(existsSync(file("ran"))).toBe(false);
  await look(file("one/two"));
  expect(recorder.repositoriesIn(file("one/two"))).toEqual([file("one/two/three")]);
  // A new recorder remembers no earlier look, so the same list has to be found without git's help
  // in the outer folder.
  rmSync(file(".git"), { recursive: true });
  startRecorder();
  await look(root);
  expect(recorder.repositoriesIn(root)).toEqual([file("four"), file("one/two")]);
});

// Without its .git, the folder would pass for a part of the repository around it, and a.txt there
// would be named. When the whole folder goes, its file x is told as well.
test.each([
  ["alone is not taken for the one around it", "inner/.git", []],
  ["with its files is named", "inner", ["inner"]],
])("a repository that a command removes %s", async (_, removed, named) => {
  await sh("git init -q inner; cd inner; git commit --allow-empty -qm inner; echo 1 > x");
  const notes = takeNotes();
  await recorder.during(file("inner"), AGENT, notes, () => sh(`rm -r ${removed}; echo 1 > a.txt`));
  expect(notes.unclear).toEqual(named);
  expect(notes.events.map((event) => event.type === "diff" && event.path)).toEqual(
    removed === "inner" ? ["inner/x"] : [],
  );
});

test("what is kept goes when nobody has needed it for long", async () => {
  await recorder.during(root, AGENT, takeNotes(), () => sh("echo 1 > a.txt"));
  const filesIn = (name: string) =>
    readdirSync(path.join(base, name), { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => path.join(entry.parentPath, entry.name));
  const files = [...filesIn("kept"), ...filesIn("indexes")];
  await recorder.removeOld();
  // Files that are still fresh must outlast a cleaning.
  expect(files.filter((place) => !existsSync(place))).toEqual([]);
  execFileSync("touch", ["-d", "70 days ago", ...files]);
  await recorder.removeOld();
  expect([...filesIn("kept"), ...filesIn("indexes")]).toEqual([]);
  // The recorder has lost all its files by now and must manage with what lies on disk.
  expect((await changesOf(() => sh("echo 2 > a.txt"))).changes).toEqual({ "a.txt": ["1\n", "2\n"] });
});
