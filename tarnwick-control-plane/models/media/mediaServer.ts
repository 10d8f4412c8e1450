import { lookup } from "node:dns/promises";
import { z } from "zod";
import { messageOf } from "../../../src/lib/messageOf.ts";
import { failure } from "../../shared/errors.ts";
import { isOwnAddress, isPublicAddress } from "../../shared/publicAddress.ts";
import { readAddress } from "../../shared/readAddress.ts";
import { openServerDoor, type ServerAddress, type ServerDoor } from "../serverDoor.ts";

export interface Size {
  width: number;
  height: number;
}

export interface ImageModel {
  id: string;
  /** Whether the model can change pictures that are sent along. */
  edits: boolean;
}

export interface Drawing {
  model: string;
  prompt: string;
  /** One that the model makes: see `sizeFor`. */
  size: Size;
  n: number;
  /** PNG. Without any, the picture is made from nothing. */
  images?: readonly Uint8Array[];
  /** PNG in the size of the first image; only where it is transparent may the picture change. */
  mask?: Uint8Array | undefined;
}

export interface Speech {
  model: string;
  text: string;
  voice: string;
  /** How it is read, in words. */
  style: string;
}

/** Something that makes pictures and reads aloud. */
export interface MediaServer {
  /** For people: "api.example.com". */
  name: string;
  images: readonly ImageModel[];
  /** Null: it can't speak. */
  voice: string | null;
  /** The size nearest in shape among those that the model makes. */
  sizeFor(model: string, shape: Size): Size;
  draw(drawing: Drawing, signal: AbortSignal): Promise<Buffer[]>;
  /** MP3. */
  speak(speech: Speech, signal: AbortSignal): Promise<Buffer>;
}

const MAKES_PICTURES =
  /image|dall-e|flux|stable-?diffusion|\bsd[-_.]?(xl|\d)|hidream|kolors|playground|recraft|ideogram|photon/i;
const SPEAKS = /\btts\b|text-to-speech|kokoro|piper|orpheus|bark/i;
const ONLY_FROM_NOTHING = /dall-e-3/i;

interface MediaChoice extends ServerAddress {
  imageModel: string;
  voiceModel: string;
}

/** Looks at what the server offers. Fails when it can't be asked. */
export async function connectMediaServer({
  imageModel,
  voiceModel,
  ...address
}: MediaChoice): Promise<MediaServer> {
  const door = openServerDoor(address);
  const { name, request, reasonOf, refusal } = door;
  const listed = await door.models().catch((error: unknown) => {
    // Some servers list nothing, but answer.
    if (imageModel || voiceModel) return [];
    throw error;
  });
  const ids = listed.map(({ id }) => id);
  const drawing = new Set([imageModel, ...ids.filter((id) => MAKES_PICTURES.test(id))].filter(Boolean));
  const canEdit = drawing.size > 0 && (await hasEdits(request));

  const send = async (path: string, body: string | FormData, signal: AbortSignal) => {
    const reply = await request(path, { method: "POST", body, signal });
    if (!reply.ok) throw refusal(reply, await reasonOf(reply));
    return reply;
  };
  return {
    name,
    images: [...drawing].map((id) => ({ id, edits: canEdit && !ONLY_FROM_NOTHING.test(id) })),
    voice: voiceModel || ids.find((id) => SPEAKS.test(id)) || null,
    sizeFor,
    async draw({ model, prompt, size, n, images = [], mask }, signal) {
      const fields = { model, prompt, size: `${size.width}x${size.height}` };
      const pictures: Buffer[] = [];
      // Some answer with fewer than they were asked for.
      while (pictures.length < n) {
        const left = ONLY_FROM_NOTHING.test(model) ? 1 : n - pictures.length;
        try {
          const reply = images.length
            ? await send("/images/edits", editForm({ ...fields, n: String(left) }, images, mask), signal)
            : await send("/images/generations", JSON.stringify({ ...fields, n: left }), signal);
          pictures.push(...(await picturesIn(door, reply, signal)));
        } catch (error) {
          // What came before is paid for.
          if (signal.aborted || pictures.length === 0) throw error;
          break;
        }
      }
      return pictures.slice(0, n);
    },
    async speak({ model, text, voice, style }, signal) {
      const speech = {
        model,
        input: text,
        voice,
        response_format: "mp3",
        ...(style && { instructions: style }),
      };
      return Buffer.from(await (await send("/audio/speech", JSON.stringify(speech), signal)).arrayBuffer());
    },
  };
}

/** A request without a picture costs nothing: it is refused, one way where edits are known and another where not. */
async function hasEdits(request: (path: string, init: RequestInit) => Promise<Response>): Promise<boolean> {
  const body = new FormData();
  body.append("prompt", "");
  const signal = AbortSignal.timeout(5000);
  const reply = await request("/images/edits", { method: "POST", body, signal }).catch(() => null);
  await reply?.body?.cancel();
  return reply !== null && ![404, 405, 501].includes(reply.status);
}

function editForm(
  fields: Record<string, string>,
  images: readonly Uint8Array[],
  mask: Uint8Array | undefined,
): FormData {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.append(name, value);
  const png = (bytes: Uint8Array) => new Blob([bytes as Uint8Array<ArrayBuffer>], { type: "image/png" });
  // The name for several is not known everywhere.
  const field = images.length > 1 ? "image[]" : "image";
  images.forEach((image, index) => {
    form.append(field, png(image), `image-${index + 1}.png`);
  });
  if (mask) form.append("mask", png(mask), "mask.png");
  return form;
}

const imageReply = z.object({
  data: z.array(z.object({ b64_json: z.string().nullish(), url: z.string().nullish() })).min(1),
});

async function picturesIn(
  { name, host }: ServerDoor,
  reply: Response,
  signal: AbortSignal,
): Promise<Buffer[]> {
  const answer = imageReply.safeParse(await reply.json().catch(() => null));
  if (!answer.success) throw failure(502, `${name} answered without a picture. Try again.`);
  return Promise.all(
    answer.data.data.map(async ({ b64_json, url }) => {
      if (b64_json) return Buffer.from(b64_json, "base64");
      const address = URL.parse(url ?? "");
      if (!address || !/^https?:$/.test(address.protocol)) {
        throw failure(502, `${name} answered without a picture. Try again.`);
      }
      try {
        return await fetchPicture(address, host, signal);
      } catch (error) {
        signal.throwIfAborted();
        throw failure(502, `${name} made a picture that can't be fetched. ${messageOf(error)}`);
      }
    }),
  );
}

const MOST_BYTES = 100 * 1024 * 1024;

/** 0: the open internet, 1: a private network, 2: this computer. */
const depthOf = (address: string) => (isPublicAddress(address) ? 0 : isOwnAddress(address) ? 2 : 1);

/** From no deeper inside than the server itself stands: it could name what only this computer can reach. */
async function fetchPicture(address: URL, serverHost: string, signal: AbortSignal): Promise<Buffer> {
  const { address: own } = await lookup(serverHost);
  const isAllowed = (one: string) => depthOf(one) <= depthOf(own);
  const refusal = "Its address leads into a private network.";
  const options = { isAllowed, refusal, maxBytes: MOST_BYTES, signal, redirects: 5 };
  return (await readAddress(address, options)).content;
}

const SQUARE: Size = { width: 1024, height: 1024 };
const WIDE: Size = { width: 1536, height: 1024 };
const WIDEST: Size = { width: 1792, height: 1024 };
const turned = ({ width, height }: Size): Size => ({ width: height, height: width });

function sizeFor(model: string, { width, height }: Size): Size {
  const wide = /dall-e-3/i.test(model) ? WIDEST : WIDE;
  const sizes = /dall-e-2/i.test(model) ? [SQUARE] : [SQUARE, wide, turned(wide)];
  const distance = (size: Size) => Math.abs(Math.log(size.width / size.height / (width / height)));
  return sizes.reduce((best, size) => (distance(size) < distance(best) ? size : best));
}
