/** Short notes that every prompt of a project honours: one file, mirrored to the cloud for the repository. */
import { answerWithin } from "../../lib/wait.ts";
import {
  type CloudMemoryItem,
  type MemoryScope,
  memoryAdd,
  memoryDelete,
  memoryList,
} from "../../services/cloud/index.ts";
import { refreshRepoId } from "../../services/git/repoId.ts";
import { readFileIfExists, writeFile } from "../../services/orchestrator/index.ts";
import { getWorkspaceRoot } from "../../services/workspace/root.ts";
import { MAX_GUIDANCE_TEXT } from "./files.ts";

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
async function readLines(root: string): Promise<string[]> {
  const text = await readFileIfExists(MEMORIES_FILE, root);
  return text === null ? HEADER : text.trimEnd().split(/\r?\n/);
}

export const readMemoryNotes = async (root: string): Promise<string[]> =>
  (await readLines(root)).map(noteIn).filter(Boolean);

const writeLines = (lines: string[], root: string) => writeFile(MEMORIES_FILE, `${lines.join("\n")}\n`, root);

/** Changes read the file and write it back, so they wait for each other. */
let lastChange: Promise<unknown> = Promise.resolve();
function inTurn<T>(change: () => Promise<T>): Promise<T> {
  const result = lastChange.then(change, change);
  lastChange = result.catch(() => undefined);
  return result;
}

async function memoryScope(): Promise<{ scope: MemoryScope; repoId?: string }> {
  const repoId = await refreshRepoId().catch(() => null);
  return repoId ? { scope: "repo", repoId } : { scope: "user" };
}

/** Answers false for a note that is empty or already there. */
export function addProjectMemory(text: string): Promise<boolean> {
  const note = text.replace(/\s+/g, " ").trim();
  const root = getWorkspaceRoot();
  return inTurn(async () => {
    if (!note) return false;
    const lines = await readLines(root);
    if (lines.some((line) => isSame(noteIn(line), note))) return false;
    const last = lines.at(-1);
    const gap = last && !noteIn(last) ? [""] : [];
    await writeLines([...lines, ...gap, `- ${note}`], root);
    void memoryScope().then((scope) => memoryAdd(note, { ...scope, source: "shell" }));
    return true;
  });
}

async function forgetInCloud(note: string): Promise<void> {
  const { scope, repoId } = await memoryScope();
  const items = (await memoryList(repoId, scope)).filter(({ content }) => isSame(content.trim(), note));
  await Promise.all(items.map(({ id }) => memoryDelete(id)));
}

/** Answers whether there was such a note. */
export function removeProjectMemory(text: string): Promise<boolean> {
  const note = text.trim();
  const root = getWorkspaceRoot();
  return inTurn(async () => {
    if (!note) return false;
    const lines = await readLines(root);
    const kept = lines.filter((line) => !isSame(noteIn(line), note));
    if (kept.length === lines.length) return false;
    await writeLines(kept, root);
    void forgetInCloud(note);
    return true;
  });
}

async function listCloudMemories(): Promise<CloudMemoryItem[]> {
  const { scope, repoId } = await memoryScope();
  return memoryList(repoId, scope);
}

/** The notes as a list for a prompt, those of the cloud behind the file's; "" when there are none. */
export async function loadProjectMemories(): Promise<string> {
  const [lines, cloud] = await Promise.all([
    readLines(getWorkspaceRoot()).catch(() => []),
    answerWithin(CLOUD_PATIENCE_MS, listCloudMemories(), []),
  ]);
  const notes: string[] = [];
  for (const note of [...lines.map(noteIn), ...cloud.map(({ content }) => content.trim())])
    if (note && !notes.some((other) => isSame(other, note))) notes.push(note);
  return notes
    .map((note) => `- ${note}`)
    .join("\n")
    .slice(0, MAX_GUIDANCE_TEXT);
}
