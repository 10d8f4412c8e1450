/** Brings the cloud's search index of a repository in line with the files of a folder. */
import { chunkForIndex, isIndexableFile } from "../../lib/codeChunks.ts";
import {
  type CodebaseIndexChunk,
  type IndexedFile,
  indexCut,
  indexedFiles,
  indexUpload,
} from "../controlPlane/codeIndex.ts";
import { readFiles, stampFiles } from "../orchestrator/index.ts";
import { listAllFiles } from "../workspace/files.ts";

const MAX_FILES = 20_000;
const MAX_TEXT = 192 * 1024;
/** Few, so that the window has time for its user in between. */
const BATCH_FILES = 20;
const BATCH_CHUNKS = 100;
const BATCH_TEXT = 500_000;
const BATCH_CUTS = 1000;

/** What the index is known to hold of a folder's files. */
export class IndexState {
  readonly repoId: string;
  readonly root: string;
  /** Hashes of each file's chunks, and the stamp that the file had when they were sent. */
  readonly files: Map<string, { hashes: readonly string[]; stamp: string | null }>;

  constructor(repoId: string, root: string, indexed: readonly IndexedFile[]) {
    this.repoId = repoId;
    this.root = root;
    this.files = new Map(indexed.map(({ path, hashes }) => [path, { hashes, stamp: null }]));
  }
}

/** The cloud itself says what it holds: another computer or another account may have sent less, or more. */
export const readIndexState = async (
  repoId: string,
  root: string,
  signal: AbortSignal,
): Promise<IndexState> => new IndexState(repoId, root, await indexedFiles(repoId, signal));

async function sha256Hex(text: string): Promise<string> {
  const digest = await crypto.subtle.digest("SHA-256", new TextEncoder().encode(text));
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, "0")).join("");
}

interface FileChange {
  path: string;
  hashes: string[];
  /** That the index lacks. */
  chunks: CodebaseIndexChunk[];
}

async function changeOf(path: string, content: string, known: readonly string[]): Promise<FileChange> {
  const texts = content.length > MAX_TEXT ? [] : chunkForIndex(content);
  const hashes = await Promise.all(texts.map(sha256Hex));
  const chunks = texts.flatMap((content, chunk_idx) => {
    const content_hash = hashes[chunk_idx] ?? "";
    return known[chunk_idx] === content_hash ? [] : [{ path, chunk_idx, content, content_hash }];
  });
  return { path, hashes, chunks };
}

/** As much as one request may carry. */
function batchesOf(chunks: readonly CodebaseIndexChunk[]): CodebaseIndexChunk[][] {
  const batches: CodebaseIndexChunk[][] = [];
  let batch: CodebaseIndexChunk[] = [];
  let size = 0;
  for (const chunk of chunks) {
    if (batch.length === BATCH_CHUNKS || size + chunk.content.length > BATCH_TEXT) {
      batches.push(batch);
      batch = [];
      size = 0;
    }
    batch.push(chunk);
    size += chunk.content.length;
  }
  return batch.length > 0 ? [...batches, batch] : batches;
}

/** Answers how many chunks the index took, and whether it now holds everything. */
export async function syncCodebaseIndex(
  state: IndexState,
  signal: AbortSignal,
): Promise<{ indexed: number; isComplete: boolean }> {
  const { repoId, root, files } = state;
  const paths = (await listAllFiles(MAX_FILES, root)).filter(isIndexableFile);
  const stamps = new Map((await stampFiles(paths, root)).map((stamp, index) => [paths[index] ?? "", stamp]));
  const changed = paths.filter((path) => {
    const stamp = stamps.get(path);
    return stamp && files.get(path)?.stamp !== stamp;
  });
  let indexed = 0;
  let isComplete = true;

  /** Whether the index took all of them. */
  const upload = async (chunks: CodebaseIndexChunk[]): Promise<boolean> => {
    for (const batch of batchesOf(chunks)) {
      const reply = await indexUpload(repoId, batch, signal);
      if (!reply) return false;
      indexed += reply.indexed;
    }
    return true;
  };
  const cut = async (ends: { path: string; chunks: number }[]): Promise<void> => {
    for (let at = 0; at < ends.length; at += BATCH_CUTS)
      await indexCut(repoId, ends.slice(at, at + BATCH_CUTS), signal);
  };

  for (let at = 0; at < changed.length && !signal.aborted; at += BATCH_FILES) {
    const batch = changed.slice(at, at + BATCH_FILES);
    const texts = new Map((await readFiles(batch, root)).map(({ path, content }) => [path, content]));
    // One that is no text, or far too long, has nothing to find.
    const changes = await Promise.all(
      batch.map((path) => changeOf(path, texts.get(path) ?? "", files.get(path)?.hashes ?? [])),
    );
    // What didn't arrive is sent again by the next pass.
    if (!(await upload(changes.flatMap(({ chunks }) => chunks)))) {
      isComplete = false;
      continue;
    }
    await cut(
      changes
        .filter(({ path, hashes }) => hashes.length < (files.get(path)?.hashes.length ?? 0))
        .map(({ path, hashes }) => ({ path, chunks: hashes.length })),
    );
    for (const { path, hashes } of changes) files.set(path, { hashes, stamp: stamps.get(path) ?? null });
  }

  // An empty list rather means that the folder couldn't be read.
  const gone = paths.length > 0 ? [...files.keys()].filter((path) => !stamps.get(path)) : [];
  if (!signal.aborted && gone.length > 0) {
    await cut(gone.map((path) => ({ path, chunks: 0 })));
    for (const path of gone) files.delete(path);
  }
  return { indexed, isComplete: isComplete && !signal.aborted };
}
