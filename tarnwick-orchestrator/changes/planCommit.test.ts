/*
 * Runs shell steps in a git folder as an agent, another agent or the user, and checks which of the
 * file's contents planCommit assigns to the agent. The agent's steps go through the recorder into
 * notes, historyByFile turns these events into the changes of a file, and planCommit compares them
 * with the file on disk and in the last commit. Steps are awaited in turn, as a user's step shows
 * up merely as a difference between recorded states. Further tests cover line endings, overlapping
 * commands and files moved into a stash.
 */
import { writeFileSync } from "node:fs";
import { expect, test } from "vitest";
import { historyByFile, undoneEvents } from "../../src/agents/undo/agentEdits.ts";
import { idOf } from "./keptFiles.ts";
import { planCommit, planWayBack } from "./takeBack.ts";
import {
  AGENT,
  agentRuns,
  eight,
  file,
  git,
  kept,
  recorder,
  root,
  sh,
  takeNotes,
  withFolder,
} from "./testing/folder.ts";

withFolder();

/**
 * Without a name before it this runs unrecorded, as the user's. It changes another line than EDIT
 * and MORE do, so that the edits can stand side by side in the file.
 */
const BEGIN = "sed -i s/8/half/ a.txt";
const EDIT = "agent: sed -i s/2/two/ a.txt";
const MORE = "agent: sed -i s/4/four/ a.txt";
const COMMIT = "git commit -qam all";

/** Steps without a name before them are the user's. */
test.each<
  [file: "whole" | "whole, named" | "left out" | "not there", when: string, steps: string[], name?: string]
>([
  ["whole", "nobody else was there", [EDIT]],
  ["whole", "the agent dropped its first try", [EDIT, "agent: git checkout -q a.txt", MORE]],
  ["whole", "the agent goes on after a commit", [EDIT, COMMIT, MORE]],
  ["whole", "the user had begun, and committed that", [BEGIN, EDIT, COMMIT, MORE]],
  [
    "whole",
    "another agent has dropped a try of its own",
    ["other: sed -i s/2/two/ a.txt", "other: git checkout -q a.txt", EDIT],
  ],
  ["whole", "the agent has moved it", ["agent: mv a.txt c.txt", "agent: sed -i s/2/two/ c.txt"], "c.txt"],
  [
    "whole",
    "its commit was undone, and it is done in another way",
    [EDIT, COMMIT, "undo", "sed -i s/two/2/ a.txt", MORE],
  ],
  ["whole, named", "the user has corrected it", [EDIT, "sed -i s/two/zwei/ a.txt"]],
  ["whole, named", "the user has gone on in it", [EDIT, BEGIN]],
  [
    "left out",
    "the user writes in it since the agent moved it",
    ["agent: mv a.txt c.txt", "sed -i s/8/half/ c.txt"],
    "c.txt",
  ],
  ["left out", "the user had begun", [BEGIN, EDIT]],
  ["left out", "the user had begun, and the agent moved it", [BEGIN, "agent: mv a.txt c.txt"], "c.txt"],
  ["left out", "the user had begun anew after a commit", [EDIT, COMMIT, BEGIN, MORE]],
  [
    "left out",
    "the user has committed a part of it",
    [BEGIN, EDIT, "sed -i s/half/8/ a.txt; git commit -qam part; sed -i s/8/half/ a.txt", MORE],
  ],
  [
    "left out",
    "the user has undone the agent's work and begun himself",
    [EDIT, "undo", "sed -i s/two/mine/ a.txt", MORE],
  ],
  ["left out", "a stash was brought back", [BEGIN, "agent: git stash -q", "agent: git stash pop -q", EDIT]],
  [
    "left out",
    "a stash comes back with an edit",
    [BEGIN, "agent: git stash -q", "agent: git stash pop -q; sed -i s/2/two/ a.txt"],
  ],
  [
    "left out",
    "a stash comes back after a commit",
    [BEGIN, "agent: git stash -q", `${EDIT}; ${COMMIT}`, "agent: git stash pop -q"],
  ],
  [
    "left out",
    "a stash was made with an edit",
    [BEGIN, "agent: git stash -q; sed -i s/2/two/ a.txt; git commit -qam two", "agent: git stash pop -q"],
  ],
  [
    "left out",
    "a copy comes back",
    [BEGIN, "agent: cp a.txt out; git restore a.txt", "agent: cp out a.txt", EDIT],
  ],
  [
    "left out",
    "a stash of another agent comes back",
    [BEGIN, "other: git stash -q", "agent: git stash pop -q"],
  ],
  [
    "left out",
    "a stash of another agent comes back with an edit",
    [BEGIN, "other: git stash -q", "agent: git stash pop -q; sed -i s/2/two/ a.txt"],
  ],
  ["not there", "the user has taken it back", [EDIT, "git checkout -q a.txt"]],
  ["not there", "the user writes in it since its commit", [EDIT, COMMIT, BEGIN]],
  ["left out", "the user has renamed it", [EDIT, "mv a.txt c.txt"]],
  [
    "left out",
    "the user has removed the agent's new file",
    ["agent: echo new > new.txt", "rm new.txt"],
    "new.txt",
  ],
])(
  "a file is %s in the commit of an agent's work where %s",
  async (expected, _when, steps, name = "a.txt") => {
    writeFileSync(file("a.txt"), eight());
    git("commit", "-qam", "lines");
    const notes = takeNotes();
    for (const step of steps) {
      // A step without a prefix doesn't match, so `by` stays undefined and the last branch runs it
      // as the user's. "agent: git stash -q" gives "agent" and "git stash -q".
      const [, by, command] = /^(agent|other): (.*)/s.exec(step) ?? [];
      // Has to come before the other branches, or "undo" would be run as a shell command. It just
      // adds events; the file itself is changed by the sed step that follows in the table.
      if (step === "undo") notes.events.push(...undoneEvents(notes.events, [name]));
      else if (by === "agent") await agentRuns(notes, command ?? "");
      else if (by) await recorder.during(root, {}, takeNotes(), () => sh(command ?? ""));
      else await sh(step);
    }
    // A disputed change is reported as unclear and not as a diff, so the history would have a hole
    // and the case would test something else.
    expect(notes.unclear).toEqual([]);
    const { changes = [], origins = [] } =
      historyByFile(notes.events, "").find((each) => each.path === name) ?? {};
    // planCommit looks up the former places in the last commit. After a.txt was moved to c.txt,
    // HEAD has no c.txt, and the text of a.txt serves as the base.
    const places = origins.map((origin) => ({ ...origin, file: file(origin.path) }));
    const plan = await planCommit(root, file(name), changes, kept, places);
    // Part "none" has two meanings. A file that the user renamed is lost, which gives isBegun true
    // and counts as left out; one that is as committed again gives isBegun false and isn't there
    // at all.
    const isThere = plan.isOwn || (plan.part === "none" && plan.isBegun);
    const named = plan.isEdited ? "whole, named" : "whole";
    // What the user had begun outweighs later corrections: a file with both is left out, not
    // named.
    const told = !isThere ? "not there" : plan.isBegun ? "left out" : named;
    expect(told).toBe(expected);
  },
);

// With text=auto git stores LF though the file has CRLF; with eol=crlf git would check out CRLF
// though the file has LF. Either way the bytes on disk differ from git's in every line.
test.each([
  ["* text=auto", "\r\n"],
  ["* text eol=crlf", "\n"],
])("lines that only end in another way than in git (%s) are nobody's change", async (attributes, end) => {
  const lines = (changed?: Record<number, string>) => eight(changed).replaceAll("\n", end);
  // Must be there before `git add`, which applies the attributes when it stores the file.
  writeFileSync(file(".gitattributes"), attributes);
  writeFileSync(file("a.txt"), lines());
  git("add", "-A");
  git("commit", "-qm", "lines");
  const notes = takeNotes();
  await agentRuns(notes, "sed -i s/2/two/ a.txt");
  const changes = historyByFile(notes.events, "")[0]?.changes ?? [];
  const plan = await planCommit(root, file("a.txt"), changes, kept);
  expect(plan).toMatchObject({ part: "all", isBegun: false, isEdited: false });
  writeFileSync(file("a.txt"), lines({ 2: "two", 6: "mine" }));
  expect(await planWayBack(file("a.txt"), changes, kept)).toMatchObject({
    to: idOf(Buffer.from(lines({ 6: "mine" }))),
    clashes: false,
  });
});

test("what one agent's command has stashed beside another's isn't that of whoever brings it back", async () => {
  writeFileSync(file("a.txt"), "half\n");
  // One run lies within the other, so neither can be named as the one that stashed. The state is
  // still noted as put aside, because tellChanges does that before it decides whether a change is
  // unclear.
  await recorder.during(root, {}, takeNotes(), () =>
    recorder.during(root, {}, takeNotes(), () => sh("git stash -q")),
  );
  const notes = takeNotes();
  // Both happen in one command, so the file never shows up with the stashed text alone. It is
  // recognized by its line "half", which the file has and the last commit hasn't.
  await agentRuns(notes, "git stash pop -q; echo agent >> a.txt");
  const changes = historyByFile(notes.events, "")[0]?.changes ?? [];
  expect(await planCommit(root, file("a.txt"), changes, kept)).toMatchObject({ isBegun: true });
});

test("a new file that another agent's commands may have written to stays out", async () => {
  const notes = takeNotes();
  await agentRuns(notes, "echo 1 >> new.txt", "echo 2 >> new.txt");
  // The inner run is the agent's and the outer one another's, so the line "3" is disputed and no
  // diff tells of it.
  await recorder.during(root, {}, takeNotes(), () =>
    recorder.during(root, AGENT, notes, () => sh("echo 3 >> new.txt")),
  );
  await agentRuns(notes, "echo 4 >> new.txt");
  expect(notes.unclear).toEqual(["new.txt"]);
  const changes = historyByFile(notes.events, "")[0]?.changes ?? [];
  // The recorded changes jump from 1, 2 to 1, 2, 3, and that gap counts as somebody else's edit.
  expect(await planCommit(root, file("new.txt"), changes, kept)).toMatchObject({ isEdited: true });
});
