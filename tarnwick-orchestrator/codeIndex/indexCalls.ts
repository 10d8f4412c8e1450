/** The cloud's search index over a repository's code, as whoever fills it sees it. */

/** The control plane and this user's token; the token is "" when nobody is signed in. */
export interface CloudPlace {
  url: string;
  token: string;
}

export interface IndexChunk {
  path: string;
  chunk_idx: number;
  content: string;
  /** SHA-256 of the content, in hex. */
  content_hash: string;
}
export interface IndexedFile {
  path: string;
  /** Of its chunks. */
  hashes: string[];
}
export interface FileEnd {
  path: string;
  /** 0 for a file that is gone. */
  chunks: number;
}

/** Each call throws when it can't be made. */
export interface IndexCalls {
  files(): Promise<IndexedFile[]>;
  /** At most 128 chunks. */
  upload(chunks: readonly IndexChunk[]): Promise<void>;
  /** Forgets what lies beyond the ends of at most 1000 files. */
  cut(files: readonly FileEnd[]): Promise<void>;
}

const LONGEST_MS = 120_000;

export function indexCalls({ url, token }: CloudPlace, repoId: string): IndexCalls {
  const call = async (path: string, body?: unknown): Promise<Response> => {
    const reply = await fetch(`${url}/v1/index/${path}`, {
      method: body ? "POST" : "GET",
      headers: { authorization: `Bearer ${token}`, ...(body ? { "content-type": "application/json" } : {}) },
      body: body ? JSON.stringify(body) : null,
      signal: AbortSignal.timeout(LONGEST_MS),
    });
    if (!reply.ok) throw new Error(`The index answered ${reply.status}.`);
    return reply;
  };
  return {
    files: async () =>
      (await (await call(`files?repo_id=${encodeURIComponent(repoId)}`)).json()) as IndexedFile[],
    upload: async (chunks) => void (await (await call("upload", { repo_id: repoId, chunks })).text()),
    cut: async (files) => void (await (await call("cut", { repo_id: repoId, files })).text()),
  };
}
