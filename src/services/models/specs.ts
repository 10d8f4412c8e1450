/*
 * Fills in the specs that a catalog entry leaves out and words token counts for display.
 */
import { FAST_SPECS, FRONTIER_SPECS, MODEL_SPECS } from "./builtinCatalog.ts";
import type { ModelEntry, ModelSpecs } from "./types.ts";

export function modelSpecs(model: ModelEntry): ModelSpecs {
  // An id without specs of its own takes those of its tier; "auto" gets the fast ones here.
  const known = MODEL_SPECS[model.id] ?? (model.tier === "frontier" ? FRONTIER_SPECS : FAST_SPECS);
  return {
    contextSize: model.contextSize ?? known.contextSize,
    capabilities: model.capabilities ?? known.capabilities,
    cost: model.cost ?? known.cost,
  };
}

/** "128K", "1M", "1.5M". */
export function formatContextSize(tokens: number): string {
  if (tokens < 1_000_000) return `${Math.round(tokens / 1000)}K`;
  return `${(tokens / 1_000_000).toFixed(1).replace(/\.0$/, "")}M`;
}
