/*
 * Gives tests a small git repository and turns what a recorder tells into texts that can be
 * compared. withFolder has to be called while a test file loads; its hooks then fill the exported
 * variables before each test. The helpers read these when they are called, so they follow from
 * test to test. Work goes through recorder.during, which is handed the notes that collect what is
 * told, and toldBy looks up the noted states in the kept files.
 */
import { execFileSync } from "node:child_process";
import { cpSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach } from "vitest";
import type { SessionEvent, SessionEventFields } from "../../../src/lib/sessionEvents.ts";
import { aloneWith, writeText } from "../../workspace/files.ts";
import { ChangeRecorder } from "../changeRecorder.ts";
import { KeptFiles } from "../keptFiles.ts";

/**
 * Importers see each new value, as exports are live bindings. Before the hooks have run there is
 * nothing in them.
 */
export let base: string;
export let root: string;
export let kept: KeptFiles;
export let recorder: ChangeRecorder;

export const AGENT = {};

export const file = (name: string) => path.join(root, name);
export const git = (...args: string[]) => execFileSync("git", args, { cwd: root, encoding: "utf8" });
export const sh = async (text: string) => void execFileSync("sh", ["-c", text], { cwd: root });
/** As the editor does it. */
export const save = (name: string, text: string) =>
  aloneWith(file(name), () => writeText(file(name), text, name));

let first: string;

/** Each test of the file begins with a repository of its own, and a recorder that knows nothing yet. */
export function withFolder(): void {
  beforeAll(() => {
    first = mkdtempSync(path.join(tmpdir(), "first-"));
    for (const [name, text] of Object.entries({ "a.txt": "a\n", "b.txt": "b\n", ".gitignore": "out\n" }))
      writeFileSync(path.join(first, name), text);
    // file and git work in root, so it is the template here, until each test gets its copy.
    root = first;
    git("init", "-q", "--template=");
    // Appended, so that what init wrote stays. The commit below needs a name and an address, also
    // on a machine without git settings.
    writeFileSync(file(".git/config"), "[user]\nname = A\nemail = a@b.c\n", { flag: "a" });
    git("add", "-A");
    git("commit", "-qm", "first");
  });
  afterAll(() => rmSync(first, { recursive: true, force: true }));

  beforeEach(() => {
    // Resolved, since the temporary folder may lie behind a link, as on macOS, and git names
    // resolved paths.
    base = realpathSync(mkdtempSync(path.join(tmpdir(), "changes-")));
    root = path.join(base, "work");
    cpSync(first, root, { recursive: true });
    mkdirSync(file(".git/info"), { recursive: true });
    kept = new KeptFiles(path.join(base, "kept"));
    startRecorder();
  });
  afterEach(() => rmSync(base, { recursive: true, force: true }));
}

/** As after the application's start. */
export function startRecorder(): void {
  // A second call within a test shares the kept files and the index folder with the recorder
  // before, but nothing that one held in memory.
  recorder = new ChangeRecorder(kept, path.join(base, "indexes"));
}

/** Keeps what is told of an agent's work, as its session does. */
export function takeNotes() {
  const events: SessionEvent[] = [];
  const unclear: string[] = [];
  return {
    events,
    unclear,
    nameOf: (place: string) => path.relative(root, place),
    onDiff: (diff: SessionEventFields<"diff">) => void events.push({ type: "diff", ...diff } as SessionEvent),
    onConflictEnded: (ended: SessionEventFields<"conflict_ended">) =>
      void events.push({ type: "conflict_ended", ...ended } as SessionEvent),
    onUnclear: (paths: string[]) => void unclear.push(...paths),
  };
}

/** What is told of an action: each file's texts before and after, and what is unclear. */
export const changesOf = (action: () => Promise<void>, owner = AGENT) =>
  toldBy((notes) => recorder.during(root, owner, notes, action));

export async function toldBy(work: (notes: ReturnType<typeof takeNotes>) => Promise<unknown>) {
  const notes = takeNotes();
  await work(notes);
  // A null or undefined name is passed on as it is, which keeps an absent state apart from an
  // empty text.
  const read = async (name: string | null | undefined) =>
    name ? (await kept.read(name.slice(0, 64)))?.toString() : name;
  // Flat, with two entries for each diff: a change from a to b and then to c gives a, b, b, c.
  const changes: Record<string, unknown[]> = {};
  for (const event of notes.events)
    if (event.type === "diff")
      changes[event.path] = [
        ...(changes[event.path] ?? []),
        await read(event.before),
        await read(event.after),
      ];
  return { changes, unclear: notes.unclear };
}

/** One agent's commands, one after the other. */
export async function agentRuns(notes: ReturnType<typeof takeNotes>, ...commands: string[]): Promise<void> {
  for (const text of commands) await recorder.during(root, AGENT, notes, () => sh(text));
}

/** Lines 1 to 8, of which some may be others. */
export const eight = (changed: Record<number, string> = {}) =>
  [1, 2, 3, 4, 5, 6, 7, 8].map((line) => `${changed[line] ?? line}\n`).join("");
