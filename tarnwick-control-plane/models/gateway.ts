import type { Settings } from "../settings.ts";
import { buildCatalog, type ModelPick, pickModel } from "./catalog.ts";
import { type FoundServer, findModelServer } from "./findServer.ts";
import type { ModelServer } from "./modelServer.ts";

export interface ModelRoute extends ModelPick {
  server: ModelServer;
}

/** Decides which server and model answers. Looks again now and then, so that a server started later is found. */
export interface ModelGateway {
  current(): Promise<FoundServer>;
  catalog(): Promise<ReturnType<typeof buildCatalog>>;
  /** See `pickModel`. */
  route(...names: (string | undefined)[]): Promise<ModelRoute>;
}

const LOOK_AGAIN_MS = 15_000;

export function createModelGateway(
  settings: Settings,
  practice: ModelServer,
  refreshSettings: () => void,
): ModelGateway {
  let last: { at: number; found: Promise<FoundServer> } | null = null;
  const current = () => {
    if (!last || Date.now() - last.at > LOOK_AGAIN_MS) {
      refreshSettings();
      last = { at: Date.now(), found: findModelServer(settings, practice) };
    }
    return last.found;
  };
  return {
    current,
    catalog: async () => buildCatalog(settings, await current()),
    async route(...names) {
      const found = await current();
      return {
        server: found.server,
        ...pickModel(settings, found, ...names.filter((name) => name !== undefined)),
      };
    },
  };
}
