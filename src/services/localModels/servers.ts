/** Finds the model servers that run on this computer. */

import { LOCAL_MODEL_SERVERS } from "../../lib/localModelServers.ts";
import { type ListedModel, readModelList } from "../../lib/modelChat/listedModels.ts";

const PROBE_MS = 1500;

export interface LocalModelServer {
  label: string;
  /** Address of the interface, such as "http://127.0.0.1:11434/v1". */
  base: string;
  models: string[];
}

/** The servers that run and offer a model for chats. */
export async function detectLocalModels(): Promise<LocalModelServer[]> {
  const found = await Promise.all(
    LOCAL_MODEL_SERVERS.map(async (server) => {
      const names = (await listModels(server.base)).map(({ id }) => id);
      return { ...server, models: names.filter((name) => !/embed/i.test(name)) };
    }),
  );
  return found.filter(({ models }) => models.length > 0);
}

export async function listModels(base: string): Promise<ListedModel[]> {
  try {
    const reply = await fetch(`${base}/models`, { signal: AbortSignal.timeout(PROBE_MS) });
    if (!reply.ok) return [];
    return readModelList(await reply.json());
  } catch {
    return [];
  }
}
