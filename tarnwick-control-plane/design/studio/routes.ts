/*
 * Serves the studio: its catalog, its runs and their jobs, and the import of uploaded pictures
 * into the library. Two routes start runs through the same `runs` object. One takes any tool with
 * all its settings; the other takes a prompt and a size and builds a "generate" run from them,
 * with guidance from a brand kit if one is named.
 */
import { buffer } from "node:stream/consumers";
import { z } from "zod";
import type { BrandKit } from "../../../src/lib/design/records.ts";
import type { Group } from "../../group.ts";
import { failure } from "../../shared/errors.ts";
import { sizeOf } from "../../shared/pictures.ts";
import { valid } from "../../shared/validation.ts";
import { addAsset, findAssetOfFile } from "../library/assets.ts";
import { requireKit } from "../library/brandKits.ts";
import { ASPECTS, readCatalog } from "./catalog.ts";
import { sizeText } from "./pictures.ts";
import { createStudioRuns } from "./runs.ts";

/**
 * Whatever is left out gets a default, so a run has all its fields. An unknown aspect isn't
 * refused but becomes "1:1". Whether the tool exists isn't checked here.
 */
const studioRun = z.object({
  tool: z.string(),
  text: z
    .string()
    // In a flow, several prompts lead into one step.
    .max(3000, "All texts for this step together have more than 3,000 characters. Shorten them.")
    .default(""),
  asset_ids: z.array(z.string()).max(8).default([]),
  mask: z
    .string()
    .max(16_000_000, "The painted area is too large.")
    .startsWith("data:image/png;base64,", "The painted area must be a PNG picture.")
    .nullable()
    .default(null),
  model: z.string().nullable().default(null),
  aspect: z.enum(ASPECTS).catch("1:1"),
  n: z.int().min(1).max(4).default(1),
  params: z.record(z.string(), z.unknown()).default({}),
});

/**
 * From the sizes that callers may ask for to the aspects that a run knows: 1536 / 1024 is 1.5, so
 * "3:2". The schema below takes its choices from these keys.
 */
const SHAPES = { "1024x1024": "1:1", "1536x1024": "3:2", "1024x1536": "2:3" } as const;
const newImages = z.object({
  prompt: z.string().trim().min(3, "Describe the image in a few words.").max(4000),
  size: z.enum(Object.keys(SHAPES) as (keyof typeof SHAPES)[]).default("1024x1024"),
  n: z.int().min(1).max(4).default(1),
  brand_kit_id: z.string().nullable().default(null),
});

/** Whoever waits longer than this asks again and again instead: a connection may break. */
const PATIENCE_MS = 10_000;

const IMPORTED = ["image/png", "image/jpeg", "image/webp"];

export const studioPart: Group = {
  mount(app, services) {
    const { db, files } = services;
    const runs = createStudioRuns(services);

    app.get("/v1/design/studio", async (c) => c.json(await readCatalog(services)));
    app.post("/v1/design/studio/run", valid("json", studioRun), async (c) => {
      const run = c.req.valid("json");
      // A job stands for one picture only.
      return c.json(await runs.start(c.var.account, run, run.n > 1 ? undefined : PATIENCE_MS));
    });
    app.get("/v1/design/studio/jobs/:id", (c) => c.json(runs.find(c.var.account, c.req.param("id"))));

    app.post("/v1/design/images", valid("json", newImages), async (c) => {
      const { prompt, size, n, brand_kit_id } = c.req.valid("json");
      // The kit is looked up for this account before the run starts. Without a kit the guidance is
      // empty.
      const guidance = brand_kit_id ? guidanceOf(requireKit(db, c.var.account, brand_kit_id)) : "";
      const run = { tool: "generate", text: prompt, aspect: SHAPES[size], n, guidance };
      // No time limit is passed, just as for studio runs of several pictures.
      return c.json(
        await runs.start(c.var.account, { ...run, asset_ids: [], mask: null, model: null, params: {} }),
      );
    });

    app.post("/v1/design/studio/import", valid("json", z.object({ file_id: z.string() })), async (c) => {
      const { account } = c.var;
      // A missing file has no owner to match, so it gets the same 404 as somebody else's. The
      // content is opened only after owner, module, status and type have been checked.
      const file = files.find(c.req.valid("json").file_id);
      // Files of other modules have their own owner to delete them.
      if (file?.ownerId !== account.id || file.module !== "design") {
        throw failure(404, "This file doesn't exist, or isn't yours.");
      }
      if (file.status !== "clean") throw failure(409, "This file hasn't passed the safety check.");
      if (!IMPORTED.includes(file.contentType)) throw failure(422, "Choose a PNG, JPEG or WebP picture.");
      // The size is read from the picture itself, which is loaded into memory as a whole for this.
      const size = sizeText(await sizeOf(await buffer(files.open(file.id))));
      // Drops the last extension only: "sunset.final.png" becomes "sunset.final".
      const prompt = file.name.replace(/\.\w+$/, "");
      // Importing the same file again returns the asset it already has instead of adding a second
      // one.
      const asset =
        findAssetOfFile(db, file.id) ??
        addAsset(db, account, { file_id: file.id, size, prompt, tool: "upload" });
      return c.json(asset, 201);
    });
  },
};

/**
 * Empty fields leave no sentence behind, so a kit without colors and fonts whose voice is "calm"
 * gives just "Look and tone: calm". Several fonts are offered as a choice, such as "Inter or
 * Lora".
 */
const guidanceOf = ({ colors, fonts, voice }: BrandKit): string =>
  [
    colors.length > 0 && `Use these brand colors: ${colors.join(", ")}.`,
    fonts.length > 0 && `Lettering, if there is any, is set in ${fonts.join(" or ")}.`,
    voice.trim() && `Look and tone: ${voice.trim()}`,
  ]
    .filter(Boolean)
    .join(" ");
