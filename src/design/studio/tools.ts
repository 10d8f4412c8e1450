/** What the application knows of the studio's tools beyond the catalog. */
import type { StudioCatalog, StudioModel, StudioTool } from "../../lib/design/records.ts";

/**
 * `satisfies` rejects a key that is no group of `StudioTool` while `as const` keeps the literal
 * types. A group that is left out of the list raises no type error.
 */
export const STUDIO_TOOL_GROUPS = [
  ["create", "Create"],
  ["edit", "Edit"],
  ["finish", "Finish"],
  ["motion", "Motion"],
  ["audio", "Audio"],
  ["3d", "3D"],
] as const satisfies readonly [StudioTool["group"], string][];

/** Placeholders of the prompt. */
export const TOOL_PROMPT_HINTS: Record<string, string | undefined> = {
  generate: "Describe the image — subject, setting, light, lens, mood",
  edit: "Say what to change — e.g. make it golden hour and add rain",
  inpaint: "What should appear in the painted area?",
  camera: "e.g. low angle close-up, or a wide shot from the left",
  relight: "e.g. warm sunset from the right, soft rim light",
  product_shot: "Where should it be? e.g. on wet slate with ferns",
  compose: "How should they come together?",
  video: "Describe the motion — e.g. slow push in as steam rises",
  search_replace: "What should it become?",
  recolor: "What colour should it become?",
  upscale_creative: "Optional: guide the new detail",
  voiceover: "Write the script to be read aloud",
  sketch: "What should the finished image show?",
  structure: "What should it become? e.g. the same room in Scandinavian style",
  style_guide: "What should the new image show?",
  style_transfer: "Optional: anything to keep or change",
  replace_background: "Describe the new background, or add a background image",
  music: "Describe the track — genre, instruments, mood, tempo",
};

/**
 * The value type includes undefined, so a caller has to handle a ratio that has no label here, as
 * the catalog may list others.
 */
export const ASPECT_LABELS: Record<string, string | undefined> = {
  "1:1": "Square",
  "16:9": "Wide",
  "9:16": "Story",
};
/**
 * Pairs of value and label, such as `[1, "1 image"]` and `[2, "2 images"]`.
 */
export const IMAGE_COUNTS = [1, 2, 3, 4].map(
  (count) => [count, count === 1 ? "1 image" : `${count} images`] as const,
);
/**
 * Offered for "video" in place of the catalog's own list.
 */
const VIDEO_ASPECTS = ["16:9", "9:16", "1:1"];

/**
 * These keys go out with the run as they stand. The video duration of 6 is also the fallback in
 * `estimateCost`, so the two should change together.
 */
const DEFAULT_PARAMS: Record<string, Record<string, unknown> | undefined> = {
  video: { duration: 6 },
  music: { duration: 30 },
  voiceover: { voice: "alloy" },
  sketch: { control_strength: 0.7 },
  structure: { control_strength: 0.7 },
  style_guide: { fidelity: 0.5 },
  style_transfer: { style_strength: 1 },
};
/**
 * Hands out the table's own object, not a copy: whoever changes a parameter must build a new
 * object, or the default changes for later calls too.
 */
export const defaultToolParams = (toolId: string): Record<string, unknown> => DEFAULT_PARAMS[toolId] ?? {};

/** The tool's own models; null: it works with the image models. */
export function toolModelList(catalog: StudioCatalog, toolId: string): StudioModel[] | null {
  // A list absent from the catalog becomes an empty one, not null. The tool then offers no models,
  // where null would make `toolOptions` fall back to the image models.
  const lists: Record<string, StudioModel[] | undefined> = {
    video: catalog.video_models ?? [],
    music: catalog.music_models ?? [],
    model3d: catalog.models_3d ?? [],
  };
  return lists[toolId] ?? null;
}

/** More shapes than these would crowd the panel. */
const OFFERED_ASPECTS = 5;

/** What can be chosen for a tool. */
export function toolOptions(catalog: StudioCatalog, { id, group, price }: StudioTool, hasInputs: boolean) {
  const ownModels = toolModelList(catalog, id);
  // Without inputs every image model is offered; with at least one, only those that have `edits`.
  const imageModels = catalog.image_models.filter(({ edits }) => edits || !hasInputs);
  // "voiceover" has no list of its own, yet image models make no sense for it, so its list is
  // empty while `hasAuto` stays true.
  const models = ownModels ?? (id === "voiceover" ? [] : imageModels);
  const isShaped = id === "generate" || id === "video" || group === "edit";
  // A model can be chosen only where no fixed price is set and the list isn't empty. A "finish"
  // tool without its own models therefore gets the image models in `models`, but `choosesModel` is
  // false.
  return {
    models,
    /** The service may choose. */
    hasAuto: ownModels === null,
    choosesModel:
      price === null && models.length > 0 && (ownModels !== null || group === "create" || group === "edit"),
    aspects: isShaped ? (id === "video" ? VIDEO_ASPECTS : catalog.aspects.slice(0, OFFERED_ASPECTS)) : [],
  };
}

/** How the mask painter draws what was painted. */
export const maskStyleOf = (toolId: string): "alpha" | "white" => (toolId === "erase" ? "white" : "alpha");

/** Where no price is set. */
const VOICEOVER_PRICE_PER_CHAR = 0.015 / 750;

interface Estimated {
  text: string;
  params: Record<string, unknown>;
  count: number;
  /** The chosen one, else the first that is offered. */
  model: StudioModel | undefined;
}

/** US dollars; 0 where nothing is known. */
export function estimateCost(tool: StudioTool, { text, params, count, model }: Estimated): number {
  // Comes before the fixed price, so a voiceover is always charged by length: 1500 characters at
  // the fallback price make 0.03.
  if (tool.id === "voiceover") {
    return text.length * (tool.price_per_character ?? VOICEOVER_PRICE_PER_CHAR);
  }
  // A fixed price covers the whole run, whatever `count` is. The test is against null, so a price
  // of 0 counts as set.
  if (tool.price !== null) return tool.price;
  // Parameters are untyped, hence the conversion; 0.05 a second for 6 seconds gives 0.30.
  if (tool.id === "video") return (model?.price_per_second ?? 0) * Number(params.duration ?? 6);
  return (model?.price ?? 0) * count;
}
