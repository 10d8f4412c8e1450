/** A board of 500 layers with pictures, a hundred of which are dragged: frames a second and long tasks. */
import { setTimeout as pause } from "node:timers/promises";
import sharp from "sharp";
import { startTarnwick } from "../e2e/harness.ts";
import { signIn } from "../e2e/userSteps.ts";
import type { Board, BoardLayer } from "../src/lib/design/records.ts";
import { startTestControlPlane } from "../tarnwick-control-plane/testing/testControlPlane.ts";
import { countFrames, longTasks, measureTasks } from "./measure/pageTasks.ts";

const LAYERS = 500;
const DRAGGED = 100;
const PICTURES = 24;
const SIDE = 1024;
const SECONDS = 5;

const cloud = await startTestControlPlane();
const ada = await cloud.signUp("Ada");

const noise = { type: "gaussian", mean: 128, sigma: 40 } as const;
const files: string[] = [];
// Each picture gets its own tint, from 255/0/255 for index 0 to 255/230/25 for index 23, over
// blurred noise, so the 24 files differ in their bytes.
for (let index = 0; index < PICTURES; index++) {
  const picture = sharp({ create: { width: SIDE, height: SIDE, channels: 3, background: "white", noise } })
    .blur(20)
    .tint({ r: 255, g: index * 10, b: 255 - index * 10 })
    .jpeg();
  const about = { name: `${index}.jpg`, contentType: "image/jpeg", module: "design", visibility: "private" };
  files.push((await cloud.services.files.store(ada.account, about as never, await picture.toBuffer())).id);
}

const board = await ada.json<Board>("/v1/design/boards", { template_id: "blank" });
/**
 * 25 columns and 20 rows, set closer than the layers are wide, so neighbours overlap. Odd indexes
 * become pictures (250), even ones that 4 doesn't divide texts (125), the rest rectangles (125).
 * Index 499 stands in column 24 and row 19, at x 1008 and y 988, and shows files[249 % 24], which
 * is files[9].
 */
const nodes = Array.from({ length: LAYERS }, (_, index): BoardLayer => {
  const place = { id: `l${index}`, x: (index % 25) * 42, y: Math.floor(index / 25) * 52, w: 80, h: 80 };
  if (index % 2) return { ...place, type: "image", file_id: files[(index >> 1) % PICTURES] as string };
  if (index % 4) return { ...place, type: "text", text: `Text ${index}`, font_size: 20 };
  return { ...place, type: "rect", fill: "#7C5CFF", radius: 12 };
});
// One group: a press on one of them takes all along.
for (const layer of nodes.slice(-DRAGGED)) layer.group = "dragged";
const { title, background, version: base_version } = board;
await ada.json(`/v1/design/boards/${board.id}`, { base_version, nodes, title, background }, "PUT");
await ada.json(`/v1/design/boards/${board.id}`, { visibility: "workspace" }, "PATCH");

const app = await startTarnwick({ controlPlaneUrl: cloud.url });
try {
  const { page } = app;
  await page.setViewport({ width: 1600, height: 1000 });
  await signIn(app, { name: "Ada", email: ada.account.email, password: "correct horse" });
  await page.locator(".aw-nav ::-p-text(Design)").click();
  await page.locator("::-p-text(Boards)").click();
  await page.locator(".board-open").click();
  // Half the layers are pictures, so the measuring waits until 250 image elements stand in the
  // page.
  await page.waitForFunction(
    (count) => document.querySelectorAll("[data-layer] image").length === count,
    {},
    LAYERS / 2,
  );
  await pause(2000);

  // l499 is the last layer and so one of the hundred in the group: pressing its middle starts the
  // drag of them all.
  const box = await (await page.$("[data-layer=l499]"))?.boundingBox();
  if (!box) throw new Error("The layer isn't there.");
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];

  /** Moves the pointer as fast as the page draws. */
  const wander = async () => {
    // An ellipse that begins at the middle of layer l499: at step 0 the sine is 0 and the cosine
    // 1, which gives x and y themselves. A round takes about 126 moves and leads up to 180 pixels
    // above the start.
    const end = Date.now() + SECONDS * 1000;
    for (let step = 0; Date.now() < end; step++)
      await page.mouse.move(x + 120 * Math.sin(step / 20), y - 90 + 90 * Math.cos(step / 20));
  };
  for (const [name, key] of [
    [`dragging ${DRAGGED} of ${LAYERS} layers`, null],
    ["panning", "pan"],
  ] as const) {
    if (key) {
      await page.keyboard.press("Escape");
      await page.mouse.move(560, 950);
    } else await page.mouse.move(x, y);
    await page.mouse.down();
    // Counting stops half a second before the wandering does, so the pointer moves throughout the
    // count. The button stays down until the long tasks are measured too.
    const [frames] = await Promise.all([countFrames(page, SECONDS * 1000 - 500), wander()]);
    const tasks = await measureTasks(page, wander);
    await page.mouse.up();
    console.log(`${name}: ${frames.toFixed(0)} frames a second, ${longTasks(tasks)}`);
  }
  if (process.argv[2]) await page.screenshot({ path: process.argv[2] as `${string}.png` });
} finally {
  await app.stop();
  await cloud.close();
}
