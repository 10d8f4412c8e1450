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
