/** The pictures and sounds that flows show, known for as long as the window is open. */
import { useEffect, useSyncExternalStore } from "react";
import { createState } from "../../lib/createState.ts";
import type { DesignAsset } from "../../lib/design/records.ts";
import { listDesignAssets } from "../library/client.ts";

const PAUSE_MS = 3000;

const state = createState<{ byId: ReadonlyMap<string, DesignAsset> }>({ byId: new Map() });
const find = (id: string) => state.get().byId.get(id);

export const rememberAssets = (assets: readonly DesignAsset[]): void =>
  state.set(({ byId }) => ({
    byId: new Map([...byId, ...assets.map((asset) => [asset.id, asset] as const)]),
  }));

const wanted = new Set<string>();
let isPlanned = false;
let lastLookup = Number.NEGATIVE_INFINITY;

/** All that are missing at one time are looked up together. */
function want(id: string): void {
  wanted.add(id);
  if (isPlanned) return;
  isPlanned = true;
  setTimeout(lookUp, Math.max(0, lastLookup + PAUSE_MS - Date.now()));
}

async function lookUp(): Promise<void> {
  isPlanned = false;
  const isMissing = [...wanted].some((id) => !find(id));
  wanted.clear();
  if (!isMissing) return;
  lastLookup = Date.now();
  const lists = await Promise.allSettled([listDesignAssets("mine"), listDesignAssets("workspace")]);
  rememberAssets(lists.flatMap((list) => (list.status === "fulfilled" ? list.value : [])));
}

/** Undefined until it is known. */
export function useFlowAsset(id: string): DesignAsset | undefined {
  const asset = useSyncExternalStore(state.subscribe, () => find(id));
  useEffect(() => {
    if (!asset) want(id);
  }, [asset, id]);
  return asset;
}
