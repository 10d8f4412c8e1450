import { applyAutoLayout } from "./autoLayout.ts";
import { syncInstances } from "./components.ts";
import type { Layers } from "./types.ts";

/** Brings in order what hangs on other layers; to be done after each change. */
export const normalizeLayers = (layers: Layers): Layers => applyAutoLayout(syncInstances(layers));
