import type { StudioCatalog } from "../../../src/lib/design/records.ts";
import type { Services } from "../../group.ts";
import { mediaPrice } from "../../models/media/mediaUse.ts";
import { TOOLS } from "./tools.ts";

/** The first five are offered in the studio, all in flows. */
export const ASPECTS = ["1:1", "16:9", "9:16", "4:3", "3:4", "3:2", "2:3"];

const VOICES = [
  "alloy",
  "ash",
  "ballad",
  "coral",
  "echo",
  "fable",
  "nova",
  "onyx",
  "sage",
  "shimmer",
  "verse",
];
const STYLES = [
  "photographic",
  "cinematic",
  "digital-art",
  "watercolor",
  "line-art",
  "comic-book",
  "isometric",
  "low-poly",
  "3d-model",
  "pixel-art",
];

/** How many pictures may be sent along with a prompt. */
const MOST_REFERENCES = 4;

/** Only what works with the server that is connected now, or without any. */
export async function readCatalog({
  media,
  settings,
}: Pick<Services, "media" | "settings">): Promise<StudioCatalog> {
  // While the server doesn't answer, every tool stays: those that need it say so when they run.
  const found = await media.current().catch(() => null);
  const images = found?.server.images ?? [];
  const voice = found?.server.voice;
  const canEdit = !found || images.some(({ edits }) => edits);
  const can = { draw: !found || images.length > 0, edit: canEdit, voice: voice !== null };
  const voicePrice = voice ? mediaPrice(settings, voice, "voice") : null;
  return {
    tools: TOOLS.filter(({ needs }) => needs === null || can[needs]).map(
      ({ needs, mask = false, instruction: _, ...tool }) => ({
        ...tool,
        mask,
        images: tool.id === "generate" && canEdit ? [0, MOST_REFERENCES] : tool.images,
        // A fixed price also says that there is no model to choose.
        price: needs === null ? 0 : null,
        ...(needs === "voice" && voicePrice !== null && { price_per_character: voicePrice / 1e6 }),
      }),
    ),
    image_models: images.map(({ id, edits }) => ({
      id,
      label: found?.isPractice ? "Practice pictures" : id,
      price: mediaPrice(settings, id, "image"),
      edits,
    })),
    video_models: [],
    music_models: [],
    models_3d: [],
    voices: VOICES,
    style_presets: STYLES,
    aspects: ASPECTS,
  };
}
