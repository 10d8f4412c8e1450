import { cloudRequest } from "./client.ts";

/** A model as the control plane lists it. */
export interface CloudModel {
  id: string;
  label: string;
  tier: string;
  provider: string;
  model_class: string;
  model_override?: string | null;
  /** What really answers when it is chosen; "": the model that its name says. */
  served_by?: string;
  /** Tokens; 0: unknown. */
  context?: number;
  tools?: boolean;
  vision?: boolean;
  /** US dollars per million tokens. */
  input_per_m?: number;
  output_per_m?: number;
  group: string;
  recommended?: boolean;
}
export interface CloudModelCatalog {
  models: CloudModel[];
  /** Group names in display order. */
  groups?: string[];
  plan?: string;
}

export function fetchModels(signal?: AbortSignal): Promise<CloudModelCatalog | null> {
  return cloudRequest<CloudModelCatalog>("/v1/models", { signal }).catch(() => null);
}
