import { HTTPException } from "hono/http-exception";
import type { Settings } from "../../settings.ts";
import { failure } from "../../shared/errors.ts";
import type { KeptKeys } from "../keptKeys.ts";
import { connectMediaServer, type MediaServer } from "./mediaServer.ts";
import { practiceMedia } from "./practiceMedia.ts";

export interface FoundMedia {
  server: MediaServer;
  /** Nothing is connected that makes pictures. */
  isPractice: boolean;
}

/** Decides which server makes pictures. Looks again now and then. */
export interface MediaGateway {
  current(): Promise<FoundMedia>;
  /** The settings have changed. */
  lookAgain(): void;
}

const LOOK_AGAIN_MS = 60_000;

export function createMediaGateway(settings: Settings, keys: KeptKeys): MediaGateway {
  let found: { media: Promise<FoundMedia>; at: number; with: string } | null = null;
  return {
    async current() {
      const now = JSON.stringify(settings.models);
      if (!found || found.with !== now || Date.now() - found.at > LOOK_AGAIN_MS) {
        found = { media: findMediaServer(settings, keys), at: Date.now(), with: now };
      }
      const looked = found;
      try {
        return await looked.media;
      } catch (error) {
        // A server that was just started is found at the next question.
        if (found === looked) found = null;
        throw error;
      }
    },
    lookAgain() {
      found = null;
    },
  };
}

const isSilence = (error: unknown) =>
  error instanceof HTTPException
    ? error.status === 503
    : error instanceof Error && error.name === "TimeoutError";

/** The configured server, else the chat models' if it makes pictures, else the practice pictures. */
async function findMediaServer({ models }: Settings, keys: KeptKeys): Promise<FoundMedia> {
  const { media } = models;
  const names = { imageModel: media.image_model, voiceModel: media.voice_model };
  if (media.url) {
    const server = await connectMediaServer({ url: media.url, key: await keys.open(media.key), ...names });
    return { server, isPractice: false };
  }
  if (models.url && models.url !== "practice") {
    const server = await connectMediaServer({
      url: models.url,
      key: await keys.open(models.key),
      ...names,
    }).catch((error: unknown) => {
      // A server that can't be reached may make pictures; one that answers, but lists no models, makes none.
      if (!isSilence(error)) return null;
      throw failure(503, `The model server ${new URL(models.url).host} doesn't answer.`);
    });
    if (server && (server.images.length > 0 || server.voice)) return { server, isPractice: false };
  }
  return { server: practiceMedia, isPractice: true };
}
