export interface ModelCapabilities {
  tools: boolean;
  vision: boolean;
  /** Absent counts as true. */
  reasoning?: boolean;
}
/** Hundredths of a US dollar per million tokens. */
export interface ModelCost {
  in: number;
  out: number;
  cache: number;
}
export interface ModelSpecs {
  /** Context window in tokens. */
  contextSize: number;
  capabilities: ModelCapabilities;
  cost: ModelCost;
}

export type ModelProvider = "auto" | "anthropic" | "openai" | "xai" | "openrouter";
export type ModelTier = "auto" | "fast" | "frontier";

export interface ModelEntry extends Partial<ModelSpecs> {
  /** "auto" lets the service choose. */
  id: string;
  label: string;
  hint: string;
  provider: ModelProvider;
  tier: ModelTier;
  /** Request class, and the one model in it that is asked for. */
  modelClass: string;
  modelOverride?: string;
  group: string;
  /** False: pickers hide it unless the user pinned it. */
  recommended?: boolean;
  /** Added by the user. */
  custom?: boolean;
}
export interface CustomModel extends ModelEntry {
  custom: true;
}
export interface ModelGroup {
  group: string;
  models: ModelEntry[];
}
