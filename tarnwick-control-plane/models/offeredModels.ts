import type { ListedModel } from "../../src/lib/modelChat/listedModels.ts";

export interface OfferedModel {
  id: string;
  /** Tokens; 0: unknown. */
  context: number;
}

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
