/** Memory notes that the account keeps in the cloud. */
import { cloudRequest, sendCloudRequest } from "./client.ts";

export type MemoryScope = "repo" | "user";
export interface CloudMemoryItem {
  id: string;
  content: string;
}

export async function memoryList(
  repoId?: string | null,
  scope?: MemoryScope,
  signal?: AbortSignal,
): Promise<CloudMemoryItem[]> {
  const query = new URLSearchParams();
  // Null, undefined and "" all leave the filter out of the query.
  if (repoId) query.set("repo_id", repoId);
  if (scope) query.set("scope", scope);
  // A failed or aborted request gives an empty list too, so callers can't tell it from having no
  // notes.
  const items = await cloudRequest<CloudMemoryItem[]>(`/v1/memory?${query}`, { signal }).catch(() => null);
  return items ?? [];
}

export function memoryAdd(
  content: string,
  options: { scope?: MemoryScope; repoId?: string | null; source?: string } = {},
  signal?: AbortSignal,
): Promise<CloudMemoryItem | null> {
  // Defaults replace only undefined. Without a `repoId` the body carries `repo_id: null`, even
  // though the scope is then "repo".
  const { scope = "repo", repoId = null, source = "shell" } = options;
  const body = { content, scope, repo_id: repoId, source };
  return cloudRequest<CloudMemoryItem>("/v1/memory", { method: "POST", body, signal }).catch(() => null);
}

export function memoryDelete(id: string, signal?: AbortSignal): Promise<boolean> {
  // Encoding keeps an id with a slash within one path segment. Failure and abort both resolve to
  // false.
  return sendCloudRequest(`/v1/memory/${encodeURIComponent(id)}`, { method: "DELETE", signal }).then(
    () => true,
    () => false,
  );
}
