/*
 * Answers image and speech requests over HTTP without a real model and keeps each parsed request
 * for the test to look at. JSON and multipart bodies end up in the same shape, are recorded, and
 * then wait for the caller's hook before a reply is made. Certain words in the prompt or input
 * choose a refusal or an odd reply instead.
 */
import { createServer } from "node:http";
import { buffer } from "node:stream/consumers";
import sharp from "sharp";
import { listen } from "../../system/testing/listen.ts";

export interface ReceivedDrawing {
  path: string;
  fields: Record<string, string>;
  /** "image" and "mask" of an edit, as they came. */
  files: Record<string, Buffer>;
}

/** Makes plain green pictures of the size that it is asked for, and "sounds". `before` may hold an answer back. */
export async function startImageServer(
  before: (drawing: ReceivedDrawing) => Promise<void> | void = () => {},
) {
  const requests: ReceivedDrawing[] = [];
  const server = createServer(async (request, reply) => {
    const path = request.url?.replace("/v1", "") ?? "";
    const json = (body: object, status = 200) => void reply.writeHead(status).end(JSON.stringify(body));
    // Answered before the body is read, so asking for the models leaves no trace in `requests`.
    if (path === "/models") {
      return json({ data: ["chat-model", "gpt-image-1", "dall-e-3", "tts-1"].map((id) => ({ id })) });
    }
    const body = await buffer(request);
    const type = request.headers["content-type"] ?? "";
    const drawing: ReceivedDrawing = { path, fields: {}, files: {} };
    if (type.startsWith("multipart/")) {
      // The platform's own parser splits the form. It needs the original content type, which
      // carries the boundary between the parts.
      const form = await new Response(body, { headers: { "content-type": type } }).formData();
      for (const [name, value] of form) {
        if (typeof value === "string") drawing.fields[name] = value;
        else drawing.files[name] = Buffer.from(await value.arrayBuffer());
      }
      // A form without a picture is refused before it is recorded, so it never shows up in
      // `requests`.
      if (!drawing.files.image && !drawing.files["image[]"])
        return json({ error: { message: "No image." } }, 400);
    } else drawing.fields = JSON.parse(body.toString());
    // Recorded before the hook runs, so a test can already see a request whose answer is still
    // held back.
    requests.push(drawing);
    await before(drawing);
    if (drawing.fields.prompt?.includes("forbidden")) {
      return json({ error: { message: "This isn't allowed here." } }, 400);
    }
    if (drawing.fields.input?.includes("mumble")) return json({ ok: 1 });
    if (path === "/audio/speech") return void reply.end(Buffer.from("ID3\u0003\0\0\0\0\0\0 a voice"));
    // A size of "1024x1536" becomes width 1024 and height 1536.
    const [width = 0, height = 0] = (drawing.fields.size ?? "").split("x").map(Number);
    const picture = sharp({ create: { width, height, channels: 3, background: "#00ff00" } });
    const b64_json = (await picture.png().toBuffer()).toString("base64");
    // The same picture is repeated `n` times. A form sends `n` as text, hence the conversion.
    json({ data: Array.from({ length: Number(drawing.fields.n) }, () => ({ b64_json })) });
  });
  return { ...(await listen(server)), requests };
}
