/*
 * Lets several writers change a real file in a repository, records the agent's part, and then
 * plans both ways out: undoing and committing. The recorded events become changes by file, from
 * which `planWayBack` and `planCommit` work. Their answers are held against the steps that were
 * really taken.
 */
import { writeFileSync } from "node:fs";
import { expect, test } from "vitest";
import { changesByFile } from "../../src/agents/undo/agentEdits.ts";
import { planCommit, planWayBack } from "./takeBack.ts";
import { AGENT, file, git, kept, recorder, root, save, takeNotes, withFolder } from "./testing/folder.ts";
import { writeTogether } from "./testing/writers.ts";

withFolder();

test("of all that several write into a file, an agent's edits and commands are undone and committed, or a clash is told", async () => {
  const isOwn = (by: string) => by === "agent" || by === "command";
  const told = { undone: 0, committed: 0 };
  const RUNS = 60;
  for (let seed = 1; seed <= RUNS; seed++) {
    const { first, steps, expected } = writeTogether(seed);
    writeFileSync(file("a.txt"), first);
    // The start of each run is committed, so that differences from the commit come from this run's
    // steps. Git would refuse a commit without changes, hence `--allow-empty`.
    git("commit", "-qam", `run ${seed}`, "--allow-empty");
    const notes = takeNotes();
    // A command writes behind the recorder's back and is noticed only through the `during` around
    // it. Another agent's edits go through the recorder too, but into notes of their own, so they
    // don't get among this agent's events.
    const write = async ({ by, before, after }: (typeof steps)[number]) => {
      if (by === "command") writeFileSync(file("a.txt"), after ?? "");
      else if (by.includes("agent"))
        await recorder.edit(
          root,
          file("a.txt"),
          { before, after: after ?? "" },
          by === "agent" ? notes : takeNotes(),
          () => save("a.txt", after ?? ""),
        );
      else await save("a.txt", after ?? "");
    };
    // Every other run has one long command, beside which the others write.
    if (seed % 2 === 0)
      await recorder.during(root, AGENT, notes, async () => {
        // Here edits, saves and command writes all happen within one `during`, which must not
        // claim the others' lines for the agent.
        for (const step of steps) await write(step);
      });
    else
      for (const step of steps)
        if (step.by === "command") await recorder.during(root, AGENT, notes, () => write(step));
        else await write(step);
    expect(notes.unclear, `seed ${seed}`).toEqual([]);

    const changes = changesByFile(notes.events, "")[0]?.changes ?? [];
    const back = await planWayBack(file("a.txt"), changes, kept);
    if (back.clashes) told.undone++;
    else
      expect((await kept.read(back.to ?? ""))?.toString(), `undone, seed ${seed}`).toBe(
        expected((by) => !isOwn(by)),
      );
    // Whoever was the first to write has begun the file.
    const [begun] = steps.filter(({ before, after }) => before !== after);
    // If anybody else took a step, the plan has to say that the file was begun or edited by
    // others. A first step that changed nothing doesn't count as beginning it.
    const others = steps.some(({ by }) => !isOwn(by));
    const plan = await planCommit(root, file("a.txt"), changes, kept);
    if (changes.length > 0 && plan.part === "all")
      expect([plan.isBegun, plan.isBegun || plan.isEdited || !others], `committed, seed ${seed}`).toEqual([
        !isOwn(begun?.by ?? ""),
        true,
      ]);
  }
  expect(Math.max(told.undone, told.committed)).toBeLessThan(RUNS / 2);
});
