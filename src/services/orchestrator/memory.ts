/*
 * Asks the service that `serviceFor` picks for a folder about its memory files, using the root as
 * that service knows it. Listing swallows failures, while reading a single file passes them on.
 */
import type { MemoryFileEntry } from "../../lib/orchestratorApi.ts";
import { serviceFor } from "./baseUrl.ts";
import { expectOk } from "./http.ts";

const LIST_TIMEOUT_MS = 4000;

/** The memory files that apply in a folder; none when they can't be read. */
export async function listMemoryFiles(root: string): Promise<MemoryFileEntry[]> {
  try {
    const service = serviceFor(root);
    const reply = await fetch(`${service.base}/v1/memory/list?root=${encodeURIComponent(service.root)}`, {
      signal: AbortSignal.timeout(LIST_TIMEOUT_MS),
    });
    if (!reply.ok) return [];
    return ((await reply.json()) as { items?: MemoryFileEntry[] }).items ?? [];
  } catch {
    return [];
  }
}

/**
 * Sets no time limit, unlike the listing, and rejects when the connection fails. A reply without
 * `content` reads as empty text.
 */
export async function readMemoryFile(path: string, root: string): Promise<string> {
  const service = serviceFor(root);
  const reply = await fetch(
    `${service.base}/v1/memory/file?path=${encodeURIComponent(path)}&root=${encodeURIComponent(service.root)}`,
  );
  expectOk("readMemoryFile", reply);
  return ((await reply.json()) as { content?: string }).content ?? "";
}
