import type { Settings } from "../settings.ts";
import { PassingFailure } from "../shared/errors.ts";
import type { KeptKeys } from "./keptKeys.ts";
import type { LastServer } from "./lastServer.ts";
import { httpModelServer, type ModelServer } from "./modelServer.ts";
import type { OfferedModel } from "./offeredModels.ts";

export interface FoundServer {
  server: ModelServer;
  /** "" for the practice model. */
  url: string;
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
 * The configured server, else the local one that has answered until now, else another local one with a model, else the
 * practice model. A server that can't say at the moment what it has, because it starts anew or is busy, has what it had:
 * nobody else takes over the work that it is asked for.
 */
export async function findModelServer(
  settings: Settings,
  keys: KeptKeys,
  practice: ModelServer,
  last: LastServer | null,
): Promise<FoundServer> {
  const { url, key } = settings.models;
  const modelsBefore = (address: string) => (last?.url === address ? last.models : []);
  if (url && url !== "practice") {
    const server = httpModelServer({ url, key: await keys.open(key) });
    return { server, url, models: await server.models().catch(() => modelsBefore(url)), isPractice: false };
  }
  if (!url) {
    const candidates = await Promise.all(LOCAL_SERVERS.map(lookAt));
    const before = candidates.find((candidate) => candidate.url === last?.url);
    const isThere = before && (before.models.length > 0 || before.isBusy);
    const found = isThere ? before : (candidates.find(({ models }) => models.length > 0) ?? before);
    if (found) {
      const models = found.models.length > 0 ? found.models : modelsBefore(found.url);
      return { server: found.server, url: found.url, models, isPractice: false };
    }
  }
  return { server: practice, url: "", models: await practice.models(), isPractice: true };
}

async function lookAt(address: { name: string; url: string }) {
  // The key was meant for another server.
  const server = httpModelServer({ ...address, key: "" });
  try {
    return { server, url: address.url, models: await server.models(), isBusy: false };
  } catch (error) {
    return { server, url: address.url, models: [], isBusy: !(error instanceof PassingFailure) };
  }
}
