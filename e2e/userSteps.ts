/** What a user does at the start of nearly every test. */
import type { Frame, Page } from "puppeteer-core";
import { allowOpenSandboxes, cookieOf } from "../tarnwick-control-plane/testing/visitor.ts";
import type { Tarnwick } from "./harness.ts";

export const ADA = { name: "Ada Lovelace", email: "ada@example.org", password: "correct horse" };

/**
 * Writes over what a field holds, all at once, as from the clipboard. Puppeteer's own `fill` empties the field unseen
 * by the page, and a page that draws itself again at that moment puts the old text back before the new one.
 */
export async function fillIn(page: Page, selector: string, text: string): Promise<void> {
  await page.locator(selector).click();
  await page.keyboard.down("Control");
  await page.keyboard.press("a");
  await page.keyboard.up("Control");
  if (text) await page.keyboard.sendCharacter(text);
  else await page.keyboard.press("Delete");
}

/**
 * Presses an element wherever it stands, once it can be used. A click at a place misses what still moves, and is lost
 * in a frame whose page has only just come.
 */
export async function pressElement(where: Page | Frame, selector: string): Promise<void> {
  const isUsable = (found: Element) => !found.closest(":disabled");
  const element = await where.locator(selector).filter(isUsable).waitHandle();
  await element.evaluate((found) => (found as HTMLElement).click());
}

export const pressNamed = (page: Page, name: string, role = "button"): Promise<void> =>
  pressElement(page, `aria/${name}[role="${role}"]`);

/** Signs in with the browser; on a new control plane that creates the first account. Answers its cookie. */
export async function signIn({ page, controlPlaneUrl }: Tarnwick, user = ADA): Promise<string> {
  await pressNamed(page, "Continue with GitHub");
  const pill = await page.waitForSelector(".signin-code");
  const code = (await pill?.evaluate((element) => element.textContent)) ?? "";
  const reply = await fetch(`${controlPlaneUrl}/auth/device`, {
    method: "POST",
    headers: { origin: controlPlaneUrl, "content-type": "application/x-www-form-urlencoded" },
    body: new URLSearchParams({ ...user, code, decision: "approve" }),
    redirect: "manual",
  });
  const cookie = cookieOf(reply);
  // The window asks only now and then whether it may enter.
  await allowOpenSandboxes(controlPlaneUrl, cookie);
  await page.waitForSelector(".aw");
  return cookie;
}

/** The user turns to the window again, which then asks at once for what others have changed. */
export const comeBack = (page: Page): Promise<void> =>
  page.evaluate(() => void document.dispatchEvent(new Event("visibilitychange", { bubbles: true })));

/** Chooses a folder in the shell's own dialog, which must be open or about to open. */
export async function chooseFolder(page: Page, folder: string): Promise<void> {
  await fillIn(page, 'aria/Folder[role="textbox"]', folder);
  await pressNamed(page, "Open");
}

/** From the page on which no folder is open yet. */
export async function openProject(page: Page, folder: string): Promise<void> {
  await pressNamed(page, "Open Folder…");
  await chooseFolder(page, folder);
  await page.waitForSelector(".aw-folder");
}

/** Nothing is saved by itself from now on. The application hears of it as of what another of its windows has set. */
export async function saveByHand(page: Page): Promise<void> {
  await page.evaluate(() => {
    const [key, newValue] = ["tarnwick.editor", '{"autoSave":"off"}'];
    localStorage.setItem(key, newValue);
    window.dispatchEvent(new StorageEvent("storage", { key, newValue }));
  });
}

/** Sends a message to the agent that is open, or to a new one. */
export async function sayTo(page: Page, text: string): Promise<void> {
  const field = await page.waitForSelector(".composer textarea, .thread textarea");
  await field?.click();
  await page.keyboard.sendCharacter(text);
  await page.keyboard.press("Enter");
}

/** Fills in the form with which the window asks for names and other short texts. */
export async function answerPrompt({ page }: Pick<Tarnwick, "page">, ...texts: string[]): Promise<void> {
  for (const [index, text] of texts.entries()) await fillIn(page, `.asked-texts [name="${index}"]`, text);
  await pressElement(page, '.modal [type="submit"]');
  await page.waitForSelector(".asked-texts", { hidden: true });
}

/** As those that the user has worked in before. The application hears of it as of what another of its windows has set. */
export async function trustFolders(page: Page, ...folders: string[]): Promise<void> {
  await page.evaluate((newValue) => {
    const key = "tarnwick.trustedRoots";
    localStorage.setItem(key, newValue);
    window.dispatchEvent(new StorageEvent("storage", { key, newValue }));
  }, JSON.stringify(folders));
}

/** Runs the first command that the palette finds for the words. */
export async function runCommand(page: Page, words: string): Promise<void> {
  await page.keyboard.down("Control");
  await page.keyboard.press("k");
  await page.keyboard.up("Control");
  await page.waitForSelector(".palette input:focus");
  await page.keyboard.sendCharacter(words);
  await page.keyboard.press("Enter");
  await page.waitForSelector(".palette", { hidden: true });
}
