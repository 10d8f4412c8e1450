/** The server that makes pictures and reads aloud, as whoever runs this control plane chooses it. */
import { z } from "zod";
import type { MediaServer } from "../../../src/lib/models/records.ts";
import { requireHost } from "../../accounts/accounts.ts";
import type { App, Services } from "../../group.ts";
import { requireSender } from "../../shared/answerOnce.ts";
import { failure } from "../../shared/errors.ts";
import { valid } from "../../shared/validation.ts";
import { addressOf, keyFor, storeModelSettings } from "../connection.ts";
import { connectMediaServer } from "./mediaServer.ts";

const price = z.number().min(0).nullable().default(null);
const mediaChoice = z.object({
  url: z.string().max(2000),
  key: z.string().max(10_000).optional(),
  image_model: z.string().trim().max(500).default(""),
  voice_model: z.string().trim().max(500).default(""),
  image_price: price,
  voice_price: price,
});

export function mountMediaRoutes(app: App, { db, settings, media, modelKeys }: Services): void {
  // When `media.current()` fails, the stored choice is still told, with no name, no pictures and
  // no voice, so the settings can be shown while the server is down.
  const describe = async (): Promise<MediaServer> => {
    const { url, key, image_model, voice_model, prices } = settings.models.media;
    const found = await media.current().catch(() => null);
    return {
      url,
      has_key: key !== "",
      image_model,
      voice_model,
      image_price: prices.image ?? null,
      voice_price: prices.voice ?? null,
      name: found?.server.name ?? null,
      is_practice: found?.isPractice ?? false,
      images: found?.server.images.map(({ id }) => id) ?? [],
      voice: found?.server.voice ?? null,
    };
  };
  app.get("/v1/models/media", async (c) => {
    requireHost(db, c.var.account);
    return c.json(await describe());
  });
  app.put("/v1/models/media", valid("json", mediaChoice), async (c) => {
    requireHost(db, c.var.account);
    const { image_price, voice_price, ...choice } = c.req.valid("json");
    const url = addressOf(choice.url);
    const stored = settings.models.media;
    // Without an address `keyFor` isn't asked, so no stored key is carried along. In `next` the
    // spread comes first, so that this address and the sealed key replace what was typed.
    const key = url && keyFor(stored, url, choice.key);
    const next = { ...choice, url, key: await modelKeys.seal(key) };
    if (url) {
      const names = { imageModel: next.image_model, voiceModel: next.voice_model };
      // Connects before anything is stored: a throw here, or the 424 for a server with neither
      // pictures nor speech, leaves the settings as they were.
      const server = await connectMediaServer({ url, key: await modelKeys.open(key), ...names });
      if (server.images.length === 0 && !server.voice) {
        throw failure(424, `${server.name} lists no model for pictures or speech. Name one, if it has any.`);
      }
    }
    // Prices under other names stay, these two are replaced. With 0.04 stored for pictures, a
    // request without `image_price` arrives as null and the stored price goes; a 0 is kept as a
    // price.
    const { image: _, voice: __, ...prices } = stored.prices;
    if (image_price !== null) prices.image = image_price;
    if (voice_price !== null) prices.voice = voice_price;
    requireSender();
    await storeModelSettings(settings, { media: { ...next, prices } });
    // Stands between the store and `describe`, which asks `media.current()` for what it tells.
    media.lookAgain();
    return c.json(await describe());
  });
}
