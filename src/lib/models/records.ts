/** The models that the control plane offers, and the servers behind them. */
import type { Price } from "../modelChat/usage.ts";

/** A model as the control plane lists it. */
export interface CloudModel {
  id: string;
  label: string;
  tier: string;
  provider: string;
  model_class: string;
  model_override?: string;
  /** What really answers when it is chosen; "": the model that its name says. */
  served_by?: string;
  /** Tokens; 0: unknown. */
  context?: number;
  tools?: boolean;
  vision?: boolean;
  /** US dollars per million tokens. */
  input_per_m?: number;
  output_per_m?: number;
  /** For input that the server still knows; left out: as all input. */
  cached_per_m?: number;
  group: string;
  recommended?: boolean;
}

export interface CloudModelCatalog {
  models: CloudModel[];
  /** Group names in display order. */
  groups?: string[];
  /** Why the model for suggestions while typing makes none. */
  tab_problem?: string;
  /** No model is connected. */
  is_practice?: boolean;
  plan?: string;
}

export interface MediaNames {
  /** "": the chat models' server, if it can do that. */
  url: string;
  /** "": what the server lists. */
  image_model: string;
  voice_model: string;
  /** US dollars for a picture; null: nobody has said. */
  image_price: number | null;
  /** The price of a million spoken characters. */
  voice_price: number | null;
}

export interface MediaServer extends MediaNames {
  has_key: boolean;
  /** Null: it doesn't answer. */
  name: string | null;
  /** Nothing is connected. */
  is_practice: boolean;
  images: string[];
  voice: string | null;
}

export interface MediaServerChoice extends MediaNames {
  /** Left out: the stored one. */
  key?: string | undefined;
}

export interface ModelServer {
  /** "": whatever runs on this computer. */
  url: string;
  has_key: boolean;
  /** Answers where no other is named; "": the server's first. */
  model: string;
  /** For people: "Ollama", "api.example.com". */
  name: string;
  /** Nothing is connected. */
  is_practice: boolean;
  models: string[];
  /** By model, as far as somebody has said. */
  prices: Record<string, Price>;
}

export interface ModelServerChoice {
  url: string;
  /** Left out: the stored one. */
  key?: string | undefined;
  model: string;
  /** What the answering model costs; null: nobody says. Left out: as before. */
  price?: Price | null | undefined;
}
