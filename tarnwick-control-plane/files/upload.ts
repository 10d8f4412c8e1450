import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { Busboy, type BusboyHeaders } from "@fastify/busboy";
import { failure } from "../shared/errors.ts";

/** After so long a silence, the sender has gone without a word, as when a computer goes to sleep. */
const SILENCE_MS = 60_000;

/**
 * Reads a form whose last field is a file. The file is never held in memory: `take` gets it as a stream, with the
 * fields that came before it. Fails when either side does; then the stream of the file has ended with an error.
 */
export async function readUpload(
  request: Request,
  closing: AbortSignal,
  take: (fields: ReadonlyMap<string, string>, content: Readable) => Promise<void>,
): Promise<void> {
  const type = request.headers.get("content-type") ?? "";
  if (!/^multipart\/form-data;/i.test(type) || !request.body) throw failure(422, "Send the file as a form.");
  const stop = new AbortController();
  const silence = setTimeout(() => stop.abort(failure(408, "The upload stood still.")), SILENCE_MS);
  const form = new Busboy({
    headers: { "content-type": type } as BusboyHeaders,
    limits: { files: 1, fields: 10, fieldSize: 1000 },
  });
  const fields = new Map<string, string>();
  let content: Readable | undefined;
  let taken: Promise<void> | undefined;
  form.on("field", (name, value) => void fields.set(name, value));
  form.on("file", (_name, file) => {
    content = file.on("error", () => {});
    taken = take(fields, file);
    taken.catch((error) => stop.abort(error));
  });
  const listen = async function* (body: AsyncIterable<Buffer>) {
    for await (const piece of body) {
      silence.refresh();
      yield piece;
    }
  };
  try {
    const signal = AbortSignal.any([stop.signal, closing]);
    await pipeline(Readable.fromWeb(request.body as never), listen, form, { signal });
  } catch {
    const reason: Error = stop.signal.reason ?? failure(400, "The upload broke off.");
    // The form's end would never reach it.
    content?.destroy(reason);
    await taken?.catch(() => {});
    throw reason;
  } finally {
    clearTimeout(silence);
  }
  if (!taken) throw failure(422, "There is no file in the form.");
  await taken;
}
