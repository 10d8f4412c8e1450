import type { Settings } from "../settings.ts";
import { buildCatalog, type ModelPick, pickModel } from "./catalog.ts";
import { type FoundServer, findModelServer } from "./findServer.ts";
import type { KeptKeys } from "./keptKeys.ts";
import { keepLastServer, readLastServer } from "./lastServer.ts";
import type { ModelServer } from "./modelServer.ts";

export interface ModelRoute extends ModelPick {
  server: ModelServer;
}

/** Decides which server and model answers. Looks again now and then, so that a server started later is found. */
export interface ModelGateway {
  current(): Promise<FoundServer>;
  /** The settings have changed. */
  lookAgain(): void;
  catalog(): Promise<ReturnType<typeof buildCatalog>>;
  /** See `pickModel`. */
  route(...names: (string | undefined)[]): Promise<ModelRoute>;
}

const LOOK_AGAIN_MS = 15_000;
const idsOf = ({ models }: Pick<FoundServer, "models">) => models.map(({ id }) => id);

export function createModelGateway(
  settings: Settings,
  keys: KeptKeys,
  practice: ModelServer,
  refreshSettings: () => void,
): ModelGateway {
  let known: FoundServer | null = null;
  let looking: Promise<FoundServer> | null = null;
  let lookedAt = 0;
  let lookedWith = "";
  const look = () => {
    refreshSettings();
    const now = JSON.stringify(settings.models);
    if (now !== lookedWith) known = null;
    lookedWith = now;
    lookedAt = Date.now();
    const found = findNow();
    looking = found;
    found.then(
      (server) => {
        if (looking === found) known = server;
      },
      () => {},
    );
    return found;
  };
  const findNow = async () => {
    const last = known ?? (await readLastServer(settings));
    const found = await findModelServer(settings, keys, practice, last);
    const isNews = found.url !== last?.url || String(idsOf(found)) !== String(idsOf(last));
    // Without it, only the time after the next start is at stake.
    if (isNews && !found.isPractice && found.models.length > 0)
      await keepLastServer(settings, found).catch(() => {});
    return found;
  };
  const current = async () => {
    const newest = !looking || Date.now() - lookedAt > LOOK_AGAIN_MS ? look() : looking;
    // Nobody waits for another look at what works, but the practice model answers only when there is nothing else.
    return known && !known.isPractice ? known : newest;
  };
  return {
    current,
    lookAgain: () => void look(),
    catalog: async () => buildCatalog(settings, await current()),
    async route(...names) {
      const latest = await current();
      // There is no model to name. The server may have started since.
      const found = latest.models.length > 0 || settings.models.map.default ? latest : await look();
      return {
        server: found.server,
        ...pickModel(settings, found, ...names.filter((name) => name !== undefined)),
      };
    },
  };
}
