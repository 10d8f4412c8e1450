import type { ListedModel } from "./serverDoor.ts";

export interface OfferedModel {
  id: string;
  /** Tokens; 0: unknown. */
  context: number;
}

/** The names under which servers report a model's context window. */
const CONTEXT_FIELDS = [
  "context_length",
  "max_model_len",
  "loaded_context_length",
  "max_context_length",
  "context_window",
  "n_ctx",
  "max_input_tokens",
];
const OTHER_NAMES =
  /embed|rerank|whisper|\btts\b|image|dall-e|moderation|transcribe|realtime|\baudio\b|turbo-instruct|^(sora|veo|imagen|lyria|babbage|davinci)/i;
const OTHER_TYPES = /embed|rerank|image|audio|video|moderation|transcri|speech|^completion/i;

/** What a server says of a model counts; most say nothing, and there its name must do. */
export function isForChat({ id, type, capabilities, architecture }: ListedModel): boolean {
  const { completion_chat } = (capabilities ?? {}) as { completion_chat?: unknown };
  const { output_modalities } = (architecture ?? {}) as { output_modalities?: unknown };
  if (typeof completion_chat === "boolean") return completion_chat;
  if (Array.isArray(output_modalities)) return output_modalities.includes("text");
  if (typeof type === "string" && OTHER_TYPES.test(type)) return false;
  return !OTHER_NAMES.test(id);
}

export function contextOf(model: ListedModel, fields = CONTEXT_FIELDS): number {
  const facts = { ...model, ...(model.meta as object | undefined) } as Record<string, unknown>;
  const found = fields.map((field) => facts[field]).find((value) => typeof value === "number" && value > 0);
  return (found as number | undefined) ?? 0;
}
