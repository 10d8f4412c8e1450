/** The cloud's search index over a repository's code. */
import { cloudRequest } from "./client.ts";

const MAX_CHUNKS = 128;

export interface CodebaseIndexChunk {
  path: string;
  chunk_idx: number;
  content: string;
  /** SHA-256 of the content, in hex. */
  content_hash: string;
}
export interface CodebaseIndexHit {
  path: string;
  chunk_idx: number;
  content: string;
}

/** Sends the first 128 chunks only: callers send more in batches. null when it failed. */
export function indexUpload(
  repoId: string,
  chunks: CodebaseIndexChunk[],
  signal?: AbortSignal,
): Promise<{ indexed: number } | null> {
  const body = { repo_id: repoId, chunks: chunks.slice(0, MAX_CHUNKS) };
  return cloudRequest<{ indexed: number }>("/v1/index/upload", {
    method: "POST",
    body,
    signal,
    transport: fetch,
  }).catch(() => null);
}

export interface IndexedFile {
  path: string;
  /** Of its chunks. */
  hashes: string[];
}

/** What the index holds. Throws when it can't be asked. */
export const indexedFiles = (repoId: string, signal?: AbortSignal): Promise<IndexedFile[]> =>
  cloudRequest(`/v1/index/files?repo_id=${encodeURIComponent(repoId)}`, { signal, transport: fetch });

/** Forgets all but the first chunks of files: 0 for one that is gone. At most 1000 at once. */
export const indexCut = (
  repoId: string,
  files: { path: string; chunks: number }[],
  signal?: AbortSignal,
): Promise<void> =>
  cloudRequest("/v1/index/cut", {
    method: "POST",
    body: { repo_id: repoId, files },
    signal,
    transport: fetch,
  });

/** Best first. */
export async function indexQuery(
  repoId: string,
  query: string,
  topK = 12,
  signal?: AbortSignal,
): Promise<CodebaseIndexHit[]> {
  const body = { repo_id: repoId, query, top_k: topK };
  const hits = await cloudRequest<CodebaseIndexHit[]>("/v1/index/query", {
    method: "POST",
    body,
    signal,
    transport: fetch,
  }).catch(() => null);
  return hits ?? [];
}
