/** The cloud's search index over a repository's code. */
import { cloudRequest } from "./client.ts";

export interface CodebaseIndexHit {
  path: string;
  chunk_idx: number;
  content: string;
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
  // A failed, refused or aborted request ends up as null and gives the same empty list as a search
  // without hits, so a caller can't tell them apart.
  return hits ?? [];
}
