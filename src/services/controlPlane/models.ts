/*
 * Fetches the catalog of models; any failure, an abort included, resolves to null.
 */
import type { CloudModelCatalog } from "../../lib/models/records.ts";
import { cloudRequest } from "./client.ts";

export function fetchModels(signal?: AbortSignal): Promise<CloudModelCatalog | null> {
  return cloudRequest<CloudModelCatalog>("/v1/models", { signal }).catch(() => null);
}
