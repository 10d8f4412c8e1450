/** The design page in the real application, first without a server for images and then with one. */
import { afterAll, beforeAll, expect, it } from "vitest";
import { startImageServer } from "../tarnwick-control-plane/testing/imageServer.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { fillIn, pressElement, pressNamed, signIn } from "./userSteps.ts";

let app: Tarnwick;
let server: Awaited<ReturnType<typeof startImageServer>>;
beforeAll(async () => {
  [app, server] = await Promise.all([startTarnwick(), startImageServer()]);
  await signIn(app);
  await pressElement(app.page, ".aw-nav ::-p-text(Design)");
});
afterAll(async () => {
  await Promise.all([app?.stop(), server?.close()]);
});

const press = (name: string) => pressNamed(app.page, name);
const openTab = (name: string) => pressElement(app.page, `aria/${name}[role="tab"]`);
const fill = (name: string, text: string) => fillIn(app.page, `aria/${name}[role="textbox"]`, text);
const resultCount = (count: number) =>
  app.page.waitForFunction(
    (wanted) => {
      const shown = [...document.querySelectorAll(".studio-results figure > img")] as HTMLImageElement[];
      return shown.filter(({ naturalWidth }) => naturalWidth > 0).length === wanted;
    },
    {},
    count,
  );

it("makes a practice picture, goes on with it, and shows it as a 3D model", async () => {
  const { page } = app;
  await page.locator("::-p-text(these are practice pictures)").wait();
  await fill("Prompt", "a boat at sea");
  await press("Run");
  await resultCount(1);
  await press("Outline");
  await press("Use as input");
  await press("Run");
  await resultCount(2);
  await press("Compare");
  await page.waitForSelector(".compare-before img");
  await press("Hide compare");
  await press("Relief");
  await press("Run");
  // Here is no graphics card, so it waits to be asked for.
  await press("Show 3D model");
  await page.waitForFunction(
    () => (document.querySelector("model-viewer") as (Element & { loaded?: boolean }) | null)?.loaded,
    { timeout: 60_000 },
  );
});

it("keeps a brand kit, and makes images in it", async () => {
  const { page } = app;
  await openTab("Library");
  await press("New kit");
  await fill("Name", "Acme");
  await fill("Colours", "0b1f3a, #f5a623 red");
  await press("Save");
  await page.waitForSelector(".kit-form", { hidden: true });
  await page.waitForSelector("::-p-text(Acme \\(default\\))");
  await fill("Image prompt", "hills at dawn");
  await press("Create");
  await page.waitForSelector('.library-grid img[alt="hills at dawn"]');
});

it("changes what was painted, with a server that was connected in the settings", async () => {
  const { page } = app;
  await press("Connect one");
  await page.waitForSelector(".is-media");
  const address = await page.waitForSelector(".is-media input");
  await address?.type(server.url);
  await pressElement(page, '.is-media [type="submit"]');
  await page.waitForSelector(".is-media ::-p-text(Saved.)");
  await page.keyboard.press("Escape");
  await openTab("Studio");
  await press("Change an area");
  await press("Add image");
  await pressElement(page, ".asset-grid button");
  await press("Use 1 image");
  await fill("Prompt", "a lighthouse");
  const sheet = await page.waitForSelector(".mask-picture > canvas[width]");
  await page.waitForFunction(
    () => (document.querySelector(".mask-picture > canvas") as HTMLCanvasElement).width > 600,
  );
  const frame = await sheet?.boundingBox();
  if (!frame) throw new Error("There is nothing to paint on.");
  await page.mouse.move(frame.x + 40, frame.y + 40);
  await page.mouse.down();
  await page.mouse.move(frame.x + 120, frame.y + 60, { steps: 4 });
  await page.mouse.up();
  await press("Run");
  await resultCount(1);
  expect(server.requests.at(-1)).toMatchObject({ path: "/images/edits", fields: { prompt: "a lighthouse" } });
  expect(server.requests.at(-1)?.files.mask?.length).toBeGreaterThan(0);
});
