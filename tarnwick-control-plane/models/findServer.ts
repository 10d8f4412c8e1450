import type { Settings } from "../settings.ts";
import type { KeptKeys } from "./keptKeys.ts";
import { httpModelServer, type ModelServer } from "./modelServer.ts";
import type { OfferedModel } from "./offeredModels.ts";

export interface FoundServer {
  server: ModelServer;
  models: OfferedModel[];
  /** No model is connected: the stand-in answers. */
  isPractice: boolean;
}

/** Where the usual local model servers listen. */
const LOCAL_SERVERS = [
  { name: "Ollama", url: "http://127.0.0.1:11434" },
  { name: "LM Studio", url: "http://127.0.0.1:1234" },
  { name: "llama.cpp", url: "http://127.0.0.1:8080" },
  { name: "vLLM", url: "http://127.0.0.1:8000" },
];

/**
 * The configured server, else the first local one with a model, else the practice model. `before`: what these settings
 * led to until now. A server that can't say at the moment what it has, because it starts anew or is busy, has what it
 * had: nobody else takes over the work that it is asked for.
 */
export async function findModelServer(
  settings: Settings,
  keys: KeptKeys,
  practice: ModelServer,
  before: FoundServer | null,
): Promise<FoundServer> {
  const { url, key } = settings.models;
  if (url && url !== "practice") {
    const server = httpModelServer({ url, key: await keys.open(key) });
    return { server, models: await server.models().catch(() => before?.models ?? []), isPractice: false };
  }
  if (!url) {
    const candidates = await Promise.all(
      LOCAL_SERVERS.map(async (address) => {
        // The key was meant for another server.
        const server = httpModelServer({ ...address, key: "" });
        return { server, models: await server.models().catch(() => []), isPractice: false };
      }),
    );
    const found = candidates.find(({ models }) => models.length > 0);
    if (found) return found;
    if (before && !before.isPractice) return before;
  }
  return { server: practice, models: await practice.models(), isPractice: true };
}
