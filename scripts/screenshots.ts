/** Pictures of the real application, for the README and for review: `npm run screenshots [folder] [name…]`. */
import { mkdir } from "node:fs/promises";
import path from "node:path";
import type { Page } from "puppeteer-core";
import { startTarnwick } from "../e2e/harness.ts";
import { chooseFolder, runCommand, signIn } from "../e2e/userSteps.ts";

interface Shot {
  name: string;
  theme: "dark" | "light" | "grey";
  size: [width: number, height: number];
  /** Brings the window into the state to show; Escape leads back. */
  show?(page: Page): Promise<unknown>;
}

const WIDE: Shot["size"] = [1280, 820];
const SMALLEST: Shot["size"] = [880, 600];
const openPalette = (page: Page) => page.click(".aw-search");

const SHOTS: Shot[] = [
  { name: "window-dark", theme: "dark", size: WIDE },
  { name: "window-light", theme: "light", size: WIDE },
  { name: "window-grey", theme: "grey", size: WIDE },
  { name: "window-small", theme: "dark", size: SMALLEST },
  { name: "palette", theme: "dark", size: WIDE, show: openPalette },
  { name: "settings", theme: "dark", size: WIDE, show: (page) => runCommand(page, "settings: agents") },
  { name: "account", theme: "light", size: SMALLEST, show: (page) => page.click(".pm-avatar") },
];

const [folder = "docs/screenshots", ...only] = process.argv.slice(2);
await mkdir(folder, { recursive: true });
const app = await startTarnwick({ prepare: (home) => mkdir(path.join(home, "lighthouse")).then(() => {}) });
try {
  const { page } = app;
  const settled = () => new Promise((resolve) => setTimeout(resolve, 400));
  const save = async (name: string) => {
    await settled();
    await page.screenshot({ path: path.join(folder, `${name}.png`) as `${string}.png` });
    console.log(`${folder}/${name}.png`);
  };
  if (only.length === 0 || only.includes("sign-in")) await save("sign-in");
  await signIn(app);
  await page.locator('aria/Open Folder…[role="button"]').click();
  await chooseFolder(page, path.join(app.home, "lighthouse"));
  await page.waitForSelector(".aw-folder");
  for (const { name, theme, size, show } of SHOTS) {
    if (only.length > 0 && !only.includes(name)) continue;
    await page.setViewport({ width: size[0], height: size[1] });
    await runCommand(page, `${theme} theme`);
    await page.mouse.move(size[0] - 5, size[1] - 5);
    await show?.(page);
    await save(name);
    if (show) await page.keyboard.press("Escape");
  }
} finally {
  await app.stop();
}
