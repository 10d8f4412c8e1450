import type { FileContent, TreeEntry } from "../../lib/orchestratorApi.ts";

/** Files of a `github://` root, which no folder on disk backs. */
export interface VirtualFiles {
  listTree(root: string, path: string): Promise<TreeEntry[]>;
  /** Paths of all files, in one request. `isCut`: there are more of them. */
  listFiles(root: string): Promise<{ paths: string[]; isCut: boolean }>;
  /** A pending edit wins over what is stored. */
  readFile(root: string, path: string): Promise<FileContent>;
  /** Keeps the text as a pending edit. What others have changed since it was made from `madeFrom` stays in it. */
  writeFile(root: string, path: string, content: string, madeFrom?: string): Promise<void>;
}

export const isVirtualRoot = (root: string) => root.startsWith("github://");

/**
 * Until what couldn't be read is asked for again: GitHub shuts out whoever goes on asking while it has trouble or a
 * limit is used up.
 */
export const VIRTUAL_RETRY_MS = 60_000;

let provider: VirtualFiles | null = null;

/** Called by the GitHub layer, which stands on this one. */
export function provideVirtualFiles(files: VirtualFiles): void {
  provider = files;
}

export async function virtualFiles(): Promise<VirtualFiles> {
  // A stored tab may name such a root before anything else has loaded the layer.
  if (!provider) await import("../github/virtualRoots.ts");
  if (!provider) throw new Error("GitHub repositories can't be opened in this window.");
  return provider;
}
