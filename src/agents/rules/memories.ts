/** Short notes that every prompt of a project honours: one file, mirrored to the cloud for the repository. */
import { projectOf } from "../../lib/agentWorktrees.ts";
import { answerWithin } from "../../lib/wait.ts";
import { controlPlaneToken } from "../../services/account.ts";
import {
  type CloudMemoryItem,
  type MemoryScope,
  memoryAdd,
  memoryDelete,
  memoryList,
} from "../../services/controlPlane/index.ts";
import { repoIdOf } from "../../services/git/repoId.ts";
import { changeFile } from "../../services/orchestrator/index.ts";
import { getWorkspaceRoot } from "../../services/workspace/root.ts";
import { MAX_GUIDANCE_TEXT, readGuidance } from "./files.ts";

export const MEMORIES_FILE = ".tarnwick/memories.md";

/** A prompt doesn't wait longer than this for the cloud. */
const CLOUD_PATIENCE_MS = 3000;

const HEADER = [
  "# Tarnwick memories",
  "",
  "<!-- Project memories. One note per line. Injected into agent context. -->",
  "",
];

const noteIn = (line: string): string => /^- (.+)$/.exec(line.trim())?.[1]?.trim() ?? "";
const isSame = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();

/** Everything in the file belongs to the user: changes touch the lines of the notes concerned, no others. */
const linesOf = (text: string | null): string[] => (text === null ? HEADER : text.trimEnd().split(/\r?\n/));
const textOf = (lines: readonly string[]) => `${lines.join("\n")}\n`;

export async function readMemoryNotes(root: string): Promise<string[]> {
  const [file] = await readGuidance([MEMORIES_FILE], root);
  return linesOf(file?.text ?? null)
    .map(noteIn)
    .filter(Boolean);
}

async function memoryScope(root: string): Promise<{ scope: MemoryScope; repoId?: string }> {
  const repoId = await repoIdOf(root).catch(() => null);
  return repoId ? { scope: "repo", repoId } : { scope: "user" };
}

/** Answers false for a note that is empty or already there. */
export const addProjectMemory = (text: string): Promise<boolean> => addNote(text, getWorkspaceRoot());
/** Answers whether there was such a note. */
export const removeProjectMemory = (text: string): Promise<boolean> => removeNote(text, getWorkspaceRoot());

async function addNote(text: string, root: string): Promise<boolean> {
  const note = text.replace(/\s+/g, " ").trim();
  if (!note) return false;
  const isAdded = await changeFile(MEMORIES_FILE, root, (stored) => {
    const lines = linesOf(stored);
    if (lines.some((line) => isSame(noteIn(line), note))) return null;
    const last = lines.at(-1);
    const gap = last && !noteIn(last) ? [""] : [];
    return textOf([...lines, ...gap, `- ${note}`]);
  });
  if (isAdded) void memoryScope(root).then((scope) => memoryAdd(note, { ...scope, source: "shell" }));
  return isAdded;
}

async function forgetInCloud(note: string, root: string): Promise<boolean> {
  const items = (await listCloudMemories(root)).filter(({ content }) => isSame(content.trim(), note));
  const deleted = await Promise.all(items.map(({ id }) => memoryDelete(id)));
  return deleted.includes(true);
}

async function removeNote(text: string, root: string): Promise<boolean> {
  const note = text.trim();
  if (!note) return false;
  const isRemoved = await changeFile(MEMORIES_FILE, root, (stored) => {
    const lines = linesOf(stored);
    const kept = lines.filter((line) => !isSame(noteIn(line), note));
    return kept.length === lines.length ? null : textOf(kept);
  });
  const forgotten = forgetInCloud(note, root);
  // A note from another computer is known only to the cloud.
  return isRemoved || forgotten;
}

async function listCloudMemories(root: string): Promise<CloudMemoryItem[]> {
  if (!controlPlaneToken()) return [];
  const { scope, repoId } = await memoryScope(root);
  return memoryList(repoId, scope);
}

/** Notes about the project that may not be in its file. */
export async function loadCloudNotes(root: string): Promise<string[]> {
  const items = await answerWithin(CLOUD_PATIENCE_MS, listCloudMemories(projectOf(root)), []);
  return items.map(({ content }) => content.trim()).filter(Boolean);
}

const MEMORY_COMMAND = /^\/(remember|memory|forget)(?:\s+([\s\S]*))?$/i;

/** Carries out "/remember …" and "/forget …" and answers what came of it; null for any other text. */
export async function runMemoryCommand(text: string, root = getWorkspaceRoot()): Promise<string | null> {
  const [, command, words = ""] = MEMORY_COMMAND.exec(text) ?? [];
  if (!command) return null;
  const note = words.trim();
  if (!note) {
    const verb = command.toLowerCase() === "forget" ? "forget" : "remember";
    return `Say what to ${verb}: /${verb} we indent with tabs`;
  }
  if (!root) return "Open a folder first: the notes are kept in it.";
  if (command.toLowerCase() === "forget")
    return (await removeNote(note, projectOf(root))) ? `Forgot: ${note}` : "No matching memory to forget.";
  return (await addNote(note, projectOf(root))) ? `Remembered: ${note}` : "Already remembered (or empty).";
}

/** The notes as a list for a prompt, those of the cloud behind the file's; "" when there are none. */
export async function loadProjectMemories(): Promise<string> {
  const root = getWorkspaceRoot();
  const [own, cloud] = await Promise.all([readMemoryNotes(root).catch(() => []), loadCloudNotes(root)]);
  const notes: string[] = [];
  for (const note of [...own, ...cloud]) if (!notes.some((other) => isSame(other, note))) notes.push(note);
  return notes
    .map((note) => `- ${note}`)
    .join("\n")
    .slice(0, MAX_GUIDANCE_TEXT);
}
