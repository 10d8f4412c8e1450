/**
 * Takes pictures of a project's page and a short video of it, as a program: node camera.ts <browser> <address> <prefix>
 * The names of the files begin with the prefix.
 */
import { writeFile } from "node:fs/promises";
import { setTimeout as pause } from "node:timers/promises";
import { type Browser, launch, type Page } from "puppeteer-core";

const SIZE = { width: 1280, height: 800 };
const START_MS = 90_000;
const MOST_SCREENS = 3;
const SCREEN_MS = 1500;
/** How long the last picture stays, and how long a busy computer may take to record it. */
const LAST_MS = 1000;
const RECORD_MS = 60_000;

interface Frame {
  /** Base64. */
  picture: string;
  /** Since the first. */
  atMs: number;
}

/** The project's server may still be starting. */
async function openPage(page: Page, address: string): Promise<void> {
  for (const until = Date.now() + START_MS; ; await pause(500)) {
    try {
      const reply = await page.goto(address, { waitUntil: "load", timeout: 30_000 });
      if (reply && reply.status() < 500) break;
      if (Date.now() > until) throw new Error(`${address} answers with ${reply?.status()}.`);
    } catch (error) {
      if (Date.now() > until) throw error;
    }
  }
  await page.waitForNetworkIdle({ idleTime: 500, timeout: 10_000 }).catch(() => {});
}

/** Goes through the page from top to bottom. */
async function filmPage(page: Page, prefix: string): Promise<Frame[]> {
  // A busy browser may send no frame of a page on which nothing moves.
  const picture = await page.screenshot({ type: "jpeg", quality: 80, encoding: "base64" });
  const frames: Frame[] = [{ picture, atMs: 0 }];
  const session = await page.createCDPSession();
  let first = 0;
  session.on("Page.screencastFrame", ({ data, metadata, sessionId }) => {
    const at = (metadata.timestamp ?? 0) * 1000;
    first ||= at;
    frames.push({ picture: data, atMs: at - first });
    session.send("Page.screencastFrameAck", { sessionId }).catch(() => {});
  });
  await session.send("Page.startScreencast", { format: "jpeg", quality: 80 });
  const height = await page.evaluate(() => document.documentElement.scrollHeight);
  const screens = Math.min(MOST_SCREENS, Math.max(1, Math.ceil(height / SIZE.height)));
  for (let screen = 0; screen < screens; screen++) {
    await page.evaluate((top) => scrollTo({ top, behavior: "smooth" }), screen * SIZE.height);
    await pause(SCREEN_MS);
    await page.screenshot({ path: `${prefix}screen-${screen + 1}.png` });
  }
  await session.send("Page.stopScreencast");
  return frames;
}

/** By the browser's own recorder, in the time that the video lasts. */
async function toVideo(browser: Browser, frames: Frame[]): Promise<Buffer> {
  const page = await browser.newPage();
  const text = await page.evaluate(
    async (shown, { width, height, lastMs, recordMs }) => {
      const canvas = document.createElement("canvas");
      Object.assign(canvas, { width, height });
      const context = canvas.getContext("2d");
      const recorder = new MediaRecorder(canvas.captureStream(25), { mimeType: "video/webm;codecs=vp8" });
      const pieces: Blob[] = [];
      recorder.ondataavailable = ({ data }) => pieces.push(data);
      const ended = new Promise((resolve) => {
        recorder.onstop = resolve;
      });
      const images = await Promise.all(
        shown.map(async ({ picture }) =>
          createImageBitmap(await (await fetch(`data:image/jpeg;base64,${picture}`)).blob()),
        ),
      );
      // Piece by piece, which tells how far it is.
      recorder.start(200);
      const begun = performance.now();
      for (const [index, image] of images.entries()) {
        const wait = (shown[index]?.atMs ?? 0) - (performance.now() - begun);
        if (wait > 0) await new Promise((resolve) => setTimeout(resolve, wait));
        context?.drawImage(image, 0, 0, width, height);
      }
      const recorded = pieces.length;
      const shownAt = performance.now();
      for (let shownMs = 0; shownMs < lastMs || pieces.length === recorded; ) {
        if (shownMs > recordMs) throw new Error("The browser doesn't record.");
        // Only what is drawn anew is recorded.
        context?.drawImage(images.at(-1) as ImageBitmap, 0, 0, width, height);
        await new Promise((resolve) => setTimeout(resolve, 100));
        shownMs = performance.now() - shownAt;
      }
      recorder.stop();
      await ended;
      const bytes = new Uint8Array(await new Blob(pieces).arrayBuffer());
      let binary = "";
      for (const byte of bytes) binary += String.fromCharCode(byte);
      return btoa(binary);
    },
    frames,
    { ...SIZE, lastMs: LAST_MS, recordMs: RECORD_MS },
  );
  return Buffer.from(text, "base64");
}

const [executablePath = "", address = "", prefix = ""] = process.argv.slice(2);
const browser = await launch({
  executablePath,
  args: ["--no-sandbox", "--disable-dev-shm-usage"],
  defaultViewport: SIZE,
});
try {
  const page = await browser.newPage();
  await openPage(page, address);
  const frames = await filmPage(page, prefix);
  await writeFile(`${prefix}video.webm`, await toVideo(browser, frames));
} finally {
  await browser.close();
}
