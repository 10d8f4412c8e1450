/*
 * Drives the studio from outside, over HTTP, against a control plane started for each test and
 * mostly with a small image server in place of a real one. Helpers upload a picture, run a tool
 * until its asset is there, and download the result, so that tests can compare sizes, single
 * pixels and the money booked. The image server keeps the requests it got, which shows what a
 * model would have been sent. The last test starts the control plane twice on one data folder to
 * see a broken-off run end.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { crc32 } from "node:zlib";
import sharp from "sharp";
import { expect, onTestFinished, test } from "vitest";
import type { DesignAsset, StudioCatalog, StudioRequest } from "../../../src/lib/design/records.ts";
import type { UploadTicket } from "../../files/fileStore.ts";
import { sizeOf } from "../../shared/pictures.ts";
import { startImageServer } from "../../testing/imageServer.ts";
import { startTestControlPlane, type TestAccount } from "../../testing/testControlPlane.ts";
import { readMask } from "./retouch.ts";

type Settings = Parameters<typeof startTestControlPlane>[0];

/**
 * Without settings no media server is connected, which leaves the practice pictures.
 */
async function start(settings: Settings = {}) {
  const cloud = await startTestControlPlane(settings);
  onTestFinished(() => cloud.close());
  return { cloud, ada: await cloud.signUp("Ada") };
}
async function startWithServer(before?: Parameters<typeof startImageServer>[0]) {
  const server = await startImageServer(before);
  onTestFinished(async () => void (await server.close()));
  // An image costs 0.5 dollars. The voice price is for a million characters, so ten characters
  // cost 1 dollar.
  const media = { url: server.url, key: "k", prices: { image: 0.5, voice: 100_000 } };
  return { server, ...(await start({ models: { media } })) };
}

const solid = (width: number, height: number, background = "#ff0000") =>
  sharp({ create: { width, height, channels: 3, background } })
    .png()
    .toBuffer();

/**
 * Takes the same steps as a client: ask for a ticket, post the file with the ticket's fields,
 * report it complete, then wait until its status is "clean". Only then is the id handed on.
 */
async function upload(who: TestAccount, content: Buffer, name = "photo.png"): Promise<string> {
  const file = { name, size_bytes: content.length, content_type: "image/png", module: "design" };
  const ticket = await who.json<UploadTicket>("/v1/files", file);
  const form = new FormData();
  for (const [field, value] of Object.entries(ticket.upload.fields)) form.append(field, value);
  form.append("file", new File([new Uint8Array(content)], name));
  await fetch(ticket.upload.url, { method: "POST", body: form });
  await who.json(`/v1/files/${ticket.file.id}/complete`, undefined, "POST");
  await expect.poll(() => who.json(`/v1/files/${ticket.file.id}`)).toMatchObject({ status: "clean" });
  return ticket.file.id;
}
const importPicture = async (who: TestAccount, content: Buffer) =>
  who.json<DesignAsset>("/v1/design/studio/import", { file_id: await upload(who, content) });

/**
 * Copes with both replies of a run. When a job id comes back it polls until the job has an asset
 * and answers just the first one, so tests that need several pictures can't rely on it.
 */
async function run(who: TestAccount, request: Partial<StudioRequest>): Promise<DesignAsset[]> {
  const reply = await who.json<{ assets?: DesignAsset[]; job?: string }>("/v1/design/studio/run", request);
  if (reply.assets) return reply.assets;
  const job = () => who.json<{ asset?: DesignAsset }>(`/v1/design/studio/jobs/${reply.job}`);
  await expect.poll(job).toHaveProperty("asset");
  return [(await job()).asset as DesignAsset];
}
async function download(who: TestAccount, { file_id }: DesignAsset): Promise<Buffer> {
  const { url } = await who.json<{ url: string }>(`/v1/files/${file_id}/download`);
  return Buffer.from(await (await fetch(url)).arrayBuffer());
}
async function pixel(picture: Buffer, left: number, top: number): Promise<number[]> {
  // Alpha is dropped, so a color picture gives three numbers, whether or not it has transparency.
  const one = await sharp(picture).extract({ left, top, width: 1, height: 1 }).removeAlpha().raw().toBuffer();
  return [...one];
}
const used = async (who: TestAccount) => {
  const { pools } = await who.json<{ pools: { used_usd: number }[] }>("/v1/billing/pools");
  // Summed over all pools, so a test needn't know which of them a booking went to.
  return pools.reduce((sum, { used_usd }) => sum + used_usd, 0);
};

test("without a server there are practice pictures and the tools that need none", async () => {
  const { ada } = await start();
  const { tools, image_models } = await ada.json<StudioCatalog>("/v1/design/studio");
  // Compares the order too, which is that of `TOOLS`. Tools that need editing or a voice are
  // missing, because the practice model can do neither.
  expect(tools.map(({ id }) => id)).toEqual([
    "generate",
    "crop",
    "enlarge",
    "shrink",
    "outline",
    "to_jpeg",
    "to_png",
    "relief",
  ]);
  expect(image_models).toMatchObject([{ label: "Practice pictures", edits: false }]);
  const [made] = await run(ada, { tool: "generate", text: "a boat at sea", aspect: "16:9" });
  expect(made).toMatchObject({ size: "1280x720", status: "clean", prompt: "a boat at sea", parent_id: null });
  expect(await sharp(await download(ada, made as DesignAsset)).metadata()).toMatchObject({ format: "png" });

  const photo = await importPicture(ada, await solid(60, 30));
  // The prompt comes from the file's name, photo.png, without its ending.
  expect(photo).toMatchObject({ size: "60x30", prompt: "photo" });
  // What a picture of 60x30 becomes: with no shape given the crop is a square of the shorter side,
  // and a relief is no image and so has an empty size.
  const sizes = {
    crop: "30x30",
    enlarge: "120x60",
    shrink: "30x15",
    outline: "60x30",
    to_jpeg: "60x30",
    relief: "",
  };
  for (const [tool, size] of Object.entries(sizes)) {
    expect(await run(ada, { tool, asset_ids: [photo.id] }), tool).toMatchObject([
      { size, parent_id: photo.id },
    ]);
  }
});

test("a server's pictures are cut to the shape, booked, and fitted to the brand", async () => {
  const { ada, server } = await startWithServer();
  const kit = { name: "Acme", colors: ["#0B1F3A"], fonts: [], voice: "calm", is_default: true };
  const { id: brand_kit_id } = await ada.json<{ id: string }>("/v1/design/brand-kits", kit);
  const wish = { prompt: "a fox", size: "1536x1024", n: 3, brand_kit_id, use_default_kit: false };
  const { assets } = await ada.json<{ assets: DesignAsset[] }>("/v1/design/images", wish);
  // The kept prompt is still "a fox", although the next check finds the brand's color and tone in
  // what the server was sent.
  expect(assets.map(({ size, prompt }) => [size, prompt])).toEqual(Array(3).fill(["1536x1024", "a fox"]));
  expect(server.requests[0]?.fields.prompt).toMatch(/^a fox[\s\S]*#0B1F3A[\s\S]*calm/);
  // Three pictures at 0.5 each.
  expect(await used(ada)).toBe(1.5);
  const [wide] = await run(ada, { tool: "generate", text: "a fox", aspect: "16:9", model: "dall-e-3" });
  // 1792 wide at 16:9 makes 1008 high, so the server's picture was cut.
  expect(wide).toMatchObject({ size: "1792x1008", model: "dall-e-3" });
  const [voice] = await run(ada, { tool: "voiceover", text: "Hello you!", params: { voice: "nova" } });
  expect(voice).toMatchObject({ kind: "audio", model: "tts-1" });
  // 1.5 from before, 0.5 for the wide picture, and 1 for the ten characters of "Hello you!".
  expect(await used(ada)).toBe(3);
  const mumbled = await ada.request("/v1/design/studio/run", { tool: "voiceover", text: "mumble" });
  expect([mumbled.status, await mumbled.text()]).toEqual([502, expect.stringContaining("no sound")]);
  // Still 3: an answer that is no sound ends in 502 before anything is booked.
  expect(await used(ada)).toBe(3);
  const refused = await ada.request("/v1/design/studio/run", { tool: "generate", text: "forbidden" });
  expect([refused.status, await refused.text()]).toEqual([
    400,
    expect.stringContaining("isn't allowed here"),
  ]);
});

test("only what was painted changes, whatever size and shape the picture has", async () => {
  const { ada, server } = await startWithServer();
  const photo = await importPicture(ada, await solid(900, 300));
  // Transparent where it was painted: the right third.
  const mask = await sharp({ create: { width: 900, height: 300, channels: 4, background: "#000000" } })
    .composite([{ input: await solid(300, 300), left: 600, top: 0, blend: "dest-out" }])
    .png()
    .toBuffer();
  // Shared by three tools. Inpaint needs the words, erase has an instruction of its own that
  // leaves them out, and outpaint adds them to its own.
  const request = { text: "a tree", asset_ids: [photo.id] };
  const dataUrl = (bytes: Buffer) => `data:image/png;base64,${bytes.toString("base64")}`;
  const [changed] = await run(ada, { ...request, tool: "inpaint", mask: dataUrl(mask) });
  const picture = await download(ada, changed as DesignAsset);
  expect(changed?.size).toBe("900x300");
  // The photo is red and the server draws green. Column 300 lies left of the painted third, which
  // starts at 600, and column 800 lies in it.
  expect([await pixel(picture, 300, 150), await pixel(picture, 800, 150)]).toEqual([
    [255, 0, 0],
    [0, 255, 0],
  ]);
  const sent = server.requests[0]?.files;
  // 900x300 scaled to a width of 1536 is 512 high, which leaves 256 rows above and below it in a
  // frame of 1024.
  expect(await sharp(sent?.mask).metadata()).toMatchObject({ width: 1536, height: 1024, hasAlpha: true });
  const alpha = await sharp(sent?.mask).extractChannel("alpha").png().toBuffer();
  // In the middle row, column 100 falls on the unpainted left and column 1400 on the painted
  // third, about column 820 of the photo. Row 20 is above the photo, where the mask has to stay
  // opaque.
  const opaque = [await pixel(alpha, 100, 512), await pixel(alpha, 1400, 512), await pixel(alpha, 1400, 20)];
  expect(opaque.map(([value]) => value)).toEqual([255, 0, 255]);

  // White where it was painted: the left third.
  const white = await sharp(await solid(900, 300, "#000000"))
    .composite([{ input: await solid(300, 300, "#ffffff"), left: 0, top: 0 }])
    .png()
    .toBuffer();
  const [erased] = await run(ada, { ...request, tool: "erase", mask: dataUrl(white) });
  const after = await download(ada, erased as DesignAsset);
  // The mask says the same with white on black here: column 100 is in the painted left third,
  // column 500 isn't.
  expect([await pixel(after, 100, 150), await pixel(after, 500, 150)]).toEqual([
    [0, 255, 0],
    [255, 0, 0],
  ]);
  const [grown] = await run(ada, { ...request, tool: "outpaint", params: { right: 320 } });
  const larger = await download(ada, grown as DesignAsset);
  // 900 and the 320 added at the right make 1220. Column 450 is still the old picture, column 1100
  // is new.
  expect(grown?.size).toBe("1220x300");
  expect([await pixel(larger, 450, 150), await pixel(larger, 1100, 150)]).toEqual([
    [255, 0, 0],
    [0, 255, 0],
  ]);
});

// These are refused at different points. The missing picture, the short text and the unknown tool
// fail before a job exists, but the model "gone" is only noticed within the job, once the models
// are known.
test.each([
  [{ tool: "inpaint", text: "a tree" }, "needs a picture"],
  [{ tool: "generate", text: " a " }, "in a few words"],
  [{ tool: "generate", text: "a".repeat(3001) }, "more than 3,000 characters. Shorten them."],
  [{ tool: "dance", text: "a tree" }, "doesn't have this tool"],
  [{ tool: "generate", text: "a tree", model: "gone" }, "can't use the model gone"],
  [{ tool: "generate", text: "a tree", asset_ids: ["asset_x"] }, "isn't shared with you"],
])("%j is refused with a sentence", async (request, sentence) => {
  const { ada } = await start();
  const reply = await ada.request("/v1/design/studio/run", request);
  expect([reply.ok, await reply.text()]).toEqual([false, expect.stringContaining(sentence)]);
});

test("nothing is unpacked that would take all memory, and no drawing in code is drawn", async () => {
  const huge = Buffer.from(await solid(1, 1));
  // A PNG has its width at byte 16 and its height at byte 20. Raising both makes a file of a few
  // bytes claim 3.6 billion pixels.
  huge.writeUInt32BE(60_000, 16);
  huge.writeUInt32BE(60_000, 20);
  // The checksum at byte 29 covers the chunk's type and data, bytes 12 to 28. It is written anew
  // so that the file fails for its size and not for a broken header.
  huge.writeUInt32BE(crc32(huge.subarray(12, 29)), 29);
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><script/></svg>';
  await expect(sizeOf(huge)).rejects.toThrow("too large: 60000 × 60000");
  await expect(sizeOf(Buffer.from(drawing))).rejects.toThrow("no picture");
  await expect(readMask(huge, { width: 1, height: 1 })).rejects.toThrow("too large");
});

test("a run goes on when the control plane is started again, and is paid once", async () => {
  const dataFolder = mkdtempSync(path.join(tmpdir(), "tarnwick-studio-"));
  onTestFinished(() => rmSync(dataFolder, { recursive: true, force: true }));
  const asked = Promise.withResolvers<void>();
  // The first request to the image server hangs for good, and later ones are answered. So the
  // first control plane can't finish the run, but the second can.
  let isFirst = true;
  const server = await startImageServer(async () => {
    if (!isFirst) return;
    isFirst = false;
    asked.resolve();
    await new Promise(() => {});
  });
  onTestFinished(async () => void (await server.close()));
  const settings = { models: { media: { url: server.url, prices: { image: 1 } } } };
  const first = await startTestControlPlane(settings, { dataFolder });
  const ada = await first.signUp("Ada");
  // Not awaited, since the answer can't come before the shutdown; the catch keeps a broken
  // connection from failing the test.
  void ada.request("/v1/design/studio/run", { tool: "generate", text: "a fox" }).catch(() => {});
  // Waits until the server has been asked, so that the shutdown hits the run in the middle of its
  // work.
  await asked.promise;
  await first.close();

  const second = await startTestControlPlane(settings, { dataFolder });
  onTestFinished(() => second.close());
  // Calls the second control plane by its own address with the token from the first, which still
  // holds because both use the same data folder.
  const get = async (where: string) =>
    (await fetch(second.url + where, { headers: { authorization: `Bearer ${ada.apiToken}` } })).json();
  await expect
    .poll(() => get("/v1/design/assets"))
    .toMatchObject({ assets: [{ prompt: "a fox", size: "1024x1024" }] });
  const { pools } = await get("/v1/billing/pools");
  // The server was asked twice, but only the picture that reached the library is booked.
  expect(pools[0].used_usd).toBe(1);
});
