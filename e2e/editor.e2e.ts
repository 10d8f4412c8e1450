/** A morning in the editor layout: files, search, an edit by the model, a checkpoint, and the next start. */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import type { ElementHandle, KeyInput } from "puppeteer-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { commandLines } from "../system/testing/commandLines.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import {
  fillIn,
  openProject,
  pressElement,
  pressNamed,
  saveByHand,
  signIn,
  trustFolders,
} from "./userSteps.ts";

const LAMP = "export function lamp(power: number) {\n  const light = power * 2;\n\n  return light;\n}\n";
const env = { TARNWICK_MODELS_URL: "practice" };

/**
 * The restart tests put a new instance in here, so helpers read app.page when they are called. A
 * page kept from an earlier start would be a dead one.
 */
let app: Tarnwick;
let home: string;
let project: string;
/**
 * HOME points to the temporary folder, so git takes the name and email for the commit from the
 * .gitconfig written there and not from the real user's. The call blocks until git is done and
 * throws if it fails.
 */
const git = (...args: string[]) =>
  execFileSync("git", args, { cwd: project, env: { ...process.env, HOME: home }, encoding: "utf8" });
/**
 * Reads from the disk at each call, so it can be polled until the application has written the
 * file.
 */
const lamp = () => readFile(path.join(project, "src", "lamp.ts"), "utf8");

// The three files are committed before the application starts. The explorer's marks and the later
// git checkouts all measure against this commit.
beforeAll(async () => {
  home = await mkdtemp(path.join(os.tmpdir(), "tarnwick-e2e-"));
  project = path.join(home, "lighthouse");
  await mkdir(path.join(project, "src"), { recursive: true });
  await writeFile(path.join(home, ".gitconfig"), "[user]\nname = Ada\nemail = ada@example.org\n");
  await writeFile(path.join(project, "src", "lamp.ts"), LAMP);
  await writeFile(path.join(project, "src", "coast.ts"), 'import { lamp } from "./lamp.ts";\n\nlamp(3);\n');
  await writeFile(path.join(project, "README.md"), "# Lighthouse\n");
  git("init", "-q");
  git("add", "-A");
  git("commit", "-qm", "start");
  app = await startTarnwick({ home, env });
  await signIn(app);
  await openProject(app.page, project);
  await trustFolders(app.page, project);
  await press("Editor View");
});
// The start may have failed before app was set, hence the optional call. The folder goes after the
// application has stopped, and the removal is tried again for a while in case something in it is
// still busy.
afterAll(async () => {
  await app?.stop();
  await rm(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
});

const press = (name: string, role?: string) => pressNamed(app.page, name, role);
const type = (text: string) => app.page.keyboard.type(text);
/**
 * Holds down all keys but the last, presses the last, and lets go in reverse order. With
 * "Control", "Shift", "e" that is Control down, Shift down, e pressed, Shift up, Control up. At
 * least one key has to be given, as the cast hides an empty list. Taking from and reversing the
 * array harms no caller, because rest parameters make a new one for each call.
 */
async function keys(...pressed: KeyInput[]): Promise<void> {
  const { keyboard } = app.page;
  const last = pressed.pop() as KeyInput;
  for (const key of pressed) await keyboard.down(key);
  await keyboard.press(last);
  for (const key of pressed.reverse()) await keyboard.up(key);
}
/**
 * Reads the tabs from left to right and puts a star behind the selected one, so order and
 * selection are compared at once, as in ["lamp.ts", "README.md*"].
 */
const tabs = () =>
  app.page.$$eval('.etabs [role="tab"]', (all) =>
    all.map((tab) => `${tab.textContent}${tab.ariaSelected === "true" ? "*" : ""}`),
  );
/**
 * Reads again and again until the matcher holds or the time is up. The result has to be awaited,
 * or the test goes on without the check.
 */
const soon = (read: () => Promise<unknown>) => expect.poll(read);
/**
 * Waits until the code editor has the focus, without giving it. A test that calls this after an
 * action therefore checks that the action itself moved the keys there.
 */
const inEditor = () => app.page.waitForSelector(".epane .monaco-editor.focused");

/**
 * Waits for rows before typing, and returns right after Enter, when the file may not be there yet.
 * Callers that need the caret wait with inEditor; those that leave it out test what happens to
 * keys that come early.
 */
async function goToFile(letters: string): Promise<void> {
  await keys("Control", "p");
  await app.page.waitForSelector(".palette-row");
  await type(letters);
  await keys("Enter");
}

// The tests run in order on one project and one window. This one leaves the added line in lamp.ts,
// and the tabs lamp.ts and README.md open; later tests count on both.
it("opens a file by some letters, and saves what is typed", async () => {
  await app.page.waitForSelector(".epane-empty");
  await goToFile("lamp");
  // Whoever types before the editor is there goes on in it.
  await keys("Shift");
  await app.page.waitForSelector(".epane");
  await keys("Shift");
  await inEditor();
  // The caret goes to the very start, so the typed line stands before the whole of LAMP and the
  // expected text is a plain joining of the two.
  await keys("Control", "Home");
  await type("// Lights the coast\n");
  await keys("Control", "s");
  await soon(lamp).toBe(`// Lights the coast\n${LAMP}`);
  await goToFile("readme");
  await soon(tabs).toEqual(["lamp.ts", "README.md*"]);
});

it("goes on with a name whose letters are still being chosen, as on a Mac", async () => {
  const { page } = app;
  const browser = await page.createCDPSession();
  await press("New File");
  await page.waitForSelector('[aria-label="New file name"]:focus');
  // Shows four letters that are still being composed, with the caret behind the fourth. Nothing is
  // entered in the field for good yet.
  await browser.send("Input.imeSetComposition", { text: "とうだい", selectionStart: 4, selectionEnd: 4 });
  // Key code 229 is what browsers report for a key that the input method is handling. This Enter
  // picks the characters and must not confirm the name; the ordinary Enter further down does that.
  const enter = { key: "Enter", code: "Enter", windowsVirtualKeyCode: 229 };
  await browser.send("Input.dispatchKeyEvent", { type: "rawKeyDown", ...enter });
  await browser.send("Input.insertText", { text: "灯台" });
  await keys("Enter");
  await soon(() => readdir(project)).toContain("灯台");
  // Had the first Enter been taken as the end of the name, a file with the unfinished letters
  // would lie in the folder.
  expect(await readdir(project)).not.toContain("とうだい");
  await soon(tabs).toContain("灯台*");
  await keys("Control", "w");
  await rm(path.join(project, "灯台"));
});

/**
 * Writes the file from outside, opens it through the palette and waits for the caret. It returns
 * the full path, since the tests read the file back, close its tab and delete it, so that the next
 * test finds the same tabs and folder. The name goes into the selector as it is, so one with
 * brackets would need escaping.
 */
async function openNew(name: string, text: string): Promise<string> {
  const file = path.join(project, name);
  await writeFile(file, text);
  await keys("Control", "p");
  await type(name);
  // The palette knows it a moment later.
  await app.page.waitForSelector(`.palette-row ::-p-text(${name})`);
  await keys("Enter");
  await inEditor();
  return file;
}

/** Offers that take long are given up, and come again with the next letter. */
async function typeUntilOffered(text: string, offer: string): Promise<void> {
  await type(text);
  // A missing offer is no failure here: the timeout becomes null and starts another round. Each
  // round takes away the last letter and types it again, "disp" to "dis" and back to "disp", so
  // the text is the same however many rounds it takes. The loop has no end of its own; only the
  // test's time limit stops it.
  while (
    !(await app.page.waitForSelector(`.suggest-widget.visible ${offer}`, { timeout: 5000 }).catch(() => null))
  ) {
    await keys("Backspace");
    await type(text.slice(-1));
  }
}

it("pastes what was copied, however soon the next key comes", async () => {
  const file = await openNew("pasted.ts", "one;\n");
  await keys("Control", "a");
  await keys("Control", "x");
  // The cut has emptied the file and put "one;" with its line break on the clipboard. Each round
  // pastes that and types a line behind it without waiting. If a typed letter overtook a paste,
  // the three pairs would not come out in order.
  for (let times = 0; times < 3; times++) {
    await keys("Control", "v");
    await type("// two\n");
  }
  await keys("Control", "s");
  await soon(() => readFile(file, "utf8")).toBe("one;\n// two\n".repeat(3));
  await keys("Control", "w");
  await rm(file);
});

it("tidies what is saved as the project wants it, also where nothing formats it", async () => {
  const wanted = "[tidy.py]\ntrim_trailing_whitespace = true\ninsert_final_newline = true\n";
  // The settings lie in the folder before the file is opened, so they already hold when its text
  // is saved.
  await writeFile(path.join(project, ".editorconfig"), wanted);
  const file = await openNew("tidy.py", "");
  await type("lamp = 1   \n\nlight = 2  ");
  await keys("Control", "s");
  // The three spaces behind the first line and the two behind the last are gone, and a final line
  // break has been added. The empty line between stays.
  await soon(() => readFile(file, "utf8")).toBe("lamp = 1\n\nlight = 2\n");
  await keys("Control", "w");
  await rm(file);
  await rm(path.join(project, ".editorconfig"));
});

it("formats what is saved, also for whoever closes it at once", async () => {
  const file = await openNew("shut.ts", "");
  await type("const lamp = [1,2]");
  await keys("Control", "s");
  // The tab closes without any wait for the save. The space after the comma, the semicolon and the
  // last line break were never typed, so they show that the formatted text still reached the disk.
  await keys("Control", "w");
  await soon(() => readFile(file, "utf8")).toBe("const lamp = [1, 2];\n");
  await rm(file);
});

it("types on in a fresh line after saving, and at a second caret", async () => {
  const file = await openNew("fresh.ts", "");
  await type("function lamp() {");
  await keys("Enter");
  await type("on();");
  await keys("Enter");
  // The caret stands in an empty, indented line at this moment. Formatting must not take that line
  // away from under it, because the next letters are typed there.
  await keys("Control", "s");
  await soon(() => readFile(file, "utf8")).toContain("  on();\n");
  await type("off(1, ");
  await keys("Control", "s");
  // The comma and the space were typed, the bracket was added by the editor. Formatting could well
  // drop a comma with nothing behind it, but then the "2" that comes next would end up in the
  // wrong place.
  await soon(() => readFile(file, "utf8")).toContain("off(1, )");
  await type("2");
  await keys("Control", "s");
  const whole = "function lamp() {\n  on();\n  off(1, 2);\n}\n";
  await soon(() => readFile(file, "utf8")).toBe(whole);
  const { page } = app;
  const line = await page.locator("::-p-text(on();)").waitHandle();
  const box = await line.boundingBox();
  if (!box) expect.unreachable();
  await page.keyboard.down("Alt");
  // A click with Alt held adds a caret at the right edge of the first call, while the one behind
  // the "2" stays.
  await page.mouse.click(box.x + box.width - 1, box.y + box.height / 2);
  await page.keyboard.up("Alt");
  await type("// ");
  // Two carets write "// " twice, and splitting a text at two places gives three parts.
  await soon(async () => (await readFile(file, "utf8")).split("// ").length).toBe(3);
  await keys("Control", "w");
  await rm(file);
});

it("begins a new line right after a search, however busy the computer is", async () => {
  const file = await openNew("seen.txt", "one two\none\n");
  await keys("Control", "f");
  await app.page.waitForSelector(".find-widget.visible textarea:focus");
  await type("one");
  await keys("Enter");
  await app.page.waitForSelector(".find-widget ::-p-text(2 of 2)");
  // The page gets to nothing else between the two keys.
  const isTaken = await app.page.evaluate(() => {
    // This function runs inside the page, where the test's own helpers don't exist. It looks up
    // the focused element at each call, because Escape closes the search and may move the focus
    // before Enter is sent. What it returns tells whether a handler has claimed the key.
    const press = (key: string, keyCode: number) => {
      const event = new KeyboardEvent("keydown", { key, keyCode, bubbles: true, cancelable: true });
      document.activeElement?.dispatchEvent(event);
      return event.defaultPrevented;
    };
    press("Escape", 27);
    return press("Enter", 13);
  });
  // Nothing has claimed the Enter, so it is left to the text field as ordinary input. A search
  // that was still listening would have taken it as "next match".
  expect(isTaken).toBe(false);
  await keys("Control", "w");
  await rm(file);
});

it("ends a line after a word that is whole already", async () => {
  const names = await openNew("names.ts", "");
  // What comes unasked is no answer to a question: Enter still means the line.
  await typeUntilOffered("let a = undefined", ".highlight ::-p-text(undefined)");
  await keys("Enter");
  await typeUntilOffered("domr", "::-p-text(DOMRectReadOnly)");
  // Down and up again end on the same row, but now the user has chosen it. That makes the
  // following Enter take the offer, where the Enter after "undefined" had to begin a new line.
  await keys("ArrowDown");
  await keys("ArrowUp");
  await keys("Enter");
  await keys("Control", "s");
  // The semicolons may be there or not, and any name that begins with DOMRect will do, so the
  // check doesn't hang on the order of the offers.
  await soon(() => readFile(names, "utf8")).toMatch(/^let a = undefined;?\nDOMRect\w*;?\n$/);
  await keys("Control", "w");
  await rm(names);
  // Other words of the text are no offers.
  const script = await openNew("light.sh", "file=lamp\n");
  await keys("Control", "End");
  // The file already holds the word "file", which begins with "fi". If words of the text were
  // offered, the Enter behind "fi" could turn it into "file".
  await type("if true; then light; fi\nfi");
  await soon(() => readFile(script, "utf8")).toBe("file=lamp\nif true; then light; fi\nfi");
  await keys("Control", "w");
  await rm(script);
  await soon(tabs).toEqual(["lamp.ts", "README.md*"]);
});

it("offers the members of what is imported, and imports what is taken", async () => {
  const beacon = path.join(project, "src", "beacon.ts");
  await writeFile(beacon, "export const beaconLight = 1;\n");
  const file = await openNew("mast.ts", 'import "./src/beacon";\nimport { lamp } from "./src/lamp";\n');
  await keys("Control", "End");
  // The list has apply in it only once the editor knows that lamp is a function, which it has to
  // learn from the imported file.
  await typeUntilOffered("lamp.", "::-p-text(apply)");
  await type("name;\n");
  await typeUntilOffered("beaconL", "::-p-text(beaconLight)");
  await keys("Tab");
  // The import for beaconLight may stand anywhere above the typed lines. The pattern ends right
  // behind the word, without a semicolon or line break, so this is the text as it is saved without
  // formatting.
  await soon(() => readFile(file, "utf8")).toMatch(
    /import \{ beaconLight \} from [\s\S]*\nlamp\.name;\nbeaconLight$/,
  );
  await keys("Control", "w");
  for (const name of [file, beacon]) await rm(name);
});

it("closes a quote, and leaves an apostrophe to its word", async () => {
  // Each row has a file name, what is typed and what the file shall hold. In "It's" the quote
  // stays single, while the one that opens a value, as in n = 'a, gets its partner. The ends are
  // trimmed before comparing, since saving by hand may add a line break.
  for (const [name, typed, whole] of [
    ["quotes.yml", "title: It's fine", "title: It's fine"],
    ["quotes.html", "<p>It's <i title='a", "<p>It's <i title='a'"],
    ["quotes.py", "n = 'a", "n = 'a'"],
  ] as const) {
    const page = await openNew(name, "");
    await type(typed);
    await keys("Control", "s");
    await soon(async () => (await readFile(page, "utf8")).trimEnd()).toBe(whole);
    await keys("Control", "w");
    await rm(page);
  }
});

it("puts no quote behind one that ends a string, or stands in it", async () => {
  // The file must hold exactly what was typed. A quote added by the editor has to be typed over by
  // the user's own, and where a quote only closes a string or stands inside one, none may be added
  // at all.
  for (const [name, typed] of [
    ["quoted.sh", `cd "$(dirname "$0")"\ntr -d '"' < a\n`],
    ["Quoted.java", `String all = "where name = '" + name + "'";\n`],
    ["quoted.yml", `run: echo "a 'b"\nnote: 'say "c'\n`],
  ] as const) {
    const file = await openNew(name, "");
    await type(typed);
    await soon(() => readFile(file, "utf8")).toBe(typed);
    await keys("Control", "w");
    await rm(file);
  }
});

it("closes nothing right before the code that is put into brackets or quotes", async () => {
  const file = await openNew("around.tsx", "light(on);\nconst a = <p></p>;\n");
  await keys("Control", "Home");
  // Code follows directly behind the caret, so the bracket stays open. One closed here would stand
  // before light(on); and the bracket typed after that line would be one too many.
  await type("if (on) {\n");
  await keys("End");
  await type("\n}");
  await keys("ArrowDown");
  await keys("Home");
  // Thirteen steps, the length of "const a = <p>", bring the caret between the opening and the
  // closing tag.
  for (let letter = 0; letter < "const a = <p>".length; letter++) await keys("ArrowRight");
  await type("{on}");
  await soon(() => readFile(file, "utf8")).toBe("if (on) {\n  light(on);\n}\nconst a = <p>{on}</p>;\n");
  await keys("Control", "w");
  await rm(file);
});

it("comments a line of code, or of the page in it", async () => {
  const text = "const a = (\n  <p>\n    <i>On</i>\n  </p>\n);\n";
  const file = await openNew("comment.tsx", text);
  const written = () => readFile(file, "utf8");
  await keys("Control", "Home");
  // The same keys are used for both kinds of line. The first line is code and gets "// "; the
  // third lies inside the tags, where that would be shown as text, so it gets the comment form
  // with braces. Pressed again, the keys take either away.
  await keys("Control", "Slash");
  await soon(written).toBe(`// ${text}`);
  await keys("Control", "Slash");
  await keys("ArrowDown");
  await keys("ArrowDown");
  await keys("Control", "Slash");
  await soon(written).toBe(text.replace("<i>On</i>", "{/* <i>On</i> */}"));
  await keys("Control", "Slash");
  await soon(written).toBe(text);
  await keys("Control", "w");
  await rm(file);
});

it("closes brackets and indents, however busy the computer is", async () => {
  // Whatever waits for a quiet moment waits for ever.
  const idle = await app.page.evaluateHandle(() => window.requestIdleCallback);
  await app.page.evaluate(() => {
    window.requestIdleCallback = () => 0;
  });
  const page = await openNew("page.php", "<?php\n");
  await keys("Control", "End");
  for (const name of ["a", "b", "c"]) {
    // The closing brace and the indentation are not typed. ArrowDown moves to the brace that the
    // editor has added, and Enter behind it begins the line for the next function.
    await type(`function ${name}()\n{\nlight();`);
    await keys("ArrowDown");
    await keys("Enter");
  }
  await keys("Control", "s");
  const body = "()\n{\n    light();\n}\n";
  await soon(() => readFile(page, "utf8")).toBe(`<?php\nfunction a${body}function b${body}function c${body}`);
  await app.page.evaluate((usual) => {
    window.requestIdleCallback = usual;
  }, idle);
  await keys("Control", "w");
  await rm(page);
});

it("indents tags as they are typed", async () => {
  // The editor's line elements need not be in the document in the order seen, so they are sorted
  // by their place on the screen. Non-breaking spaces are turned into ordinary ones to compare
  // them with plain text.
  const lines = () =>
    app.page.$$eval(".view-line", (shown) =>
      shown
        .sort((one, other) => one.getBoundingClientRect().top - other.getBoundingClientRect().top)
        .map(({ textContent }) => textContent?.replaceAll("\u00a0", " ")),
    );
  // The lines as they shall look in the end. The empty one at the end comes from the last Enter,
  // so it is cut off from what is typed but stays in what is expected.
  const list = (item: string[]) => ["<ul>", ...item, "    One", "  </li>", "</ul>", "<p></p>", ""];
  for (const [name, item] of [
    ["list.html", ['  <li title="One">']],
    ["list.tsx", ["  <li", '    title="One"', "  >"]],
  ] as const) {
    const file = await openNew(name, "");
    for (const line of list([...item]).slice(0, -1)) {
      // Attributes on lines of their own are indented by hand.
      if (line.includes("    title")) await keys("Tab");
      // The editor keeps the indentation of the attribute above, so one step is taken back before
      // the bracket.
      if (line === "  >") await keys("Backspace");
      // Typed without its leading spaces: any indentation found later was made by the editor,
      // apart from the two cases handled just above.
      await type(line.trim());
      await keys("Enter");
    }
    await soon(lines).toEqual(list([...item]));
    await keys("Control", "w");
    await rm(file);
  }
});

it("leaves nothing behind the value of a property that was offered", async () => {
  const file = await openNew("lamp.css", "a {\n  \n}\n");
  await keys("Control", "Home");
  await keys("ArrowDown");
  await keys("End");
  await typeUntilOffered("disp", ".highlight ::-p-text(disp)");
  await keys("Tab");
  // The offer brings "display: " and the user types the value with its semicolon. Had the offer
  // left a semicolon behind the caret, the saved line would end in two.
  await type("flex;");
  // As it is saved by itself: formatting would hide it.
  await soon(() => readFile(file, "utf8")).toBe("a {\n  display: flex;\n}\n");
  await keys("Control", "w");
  await rm(file);
});

it("writes with Vim's keys into the line that they make", async () => {
  const file = await openNew("verse.txt", "one\ntwo\nthree\n");
  // Sends /vim as a message, then returns to the file, because the message box has the keys after
  // that. It is called a second time at the end, so that later tests type without Vim's modes.
  const toggleVim = async () => {
    await app.page.focus(".composer textarea");
    await type("/vim");
    await keys("Enter");
    await goToFile("verse.txt");
    await inEditor();
  };
  await toggleVim();
  await app.page.waitForSelector("::-p-text(--NORMAL--)");
  // The keys "gg" go to the first line and "cc" replaces it. Then "jS" replaces the line below,
  // and "ggO" opens one above the first. So one, two, three becomes top, first, second, three.
  await type("ggccfirst");
  await keys("Escape");
  await type("jSsecond");
  await keys("Escape");
  await type("ggOtop");
  await keys("Escape");
  await soon(() => readFile(file, "utf8")).toBe("top\nfirst\nsecond\nthree\n");
  // Whoever opens a file types on at once.
  const next = path.join(project, "refrain.txt");
  await writeFile(next, "one two\n");
  await keys("Control", "p");
  await type("refrain");
  await app.page.waitForSelector(".palette-row ::-p-text(refrain.txt)");
  await keys("Enter");
  // There is no wait for the editor before this. "w" goes to "two" and "cw" replaces it; letters
  // lost on the way would leave another text than "one new idea".
  await type("wcwnew idea");
  await keys("Escape");
  await soon(() => readFile(next, "utf8")).toBe("one new idea\n");
  await keys("Control", "w");
  await rm(next);
  await toggleVim();
  await keys("Control", "w");
  await rm(file);
});

it("goes on in the file that a key brings into view, also when it has to be read first", async () => {
  const [north, south] = [await openNew("north.txt", ""), await openNew("south.txt", "")];
  // The wait is set up before the reload, or a quick navigation could be over before anybody
  // listens.
  const loaded = app.page.waitForNavigation();
  await reload();
  await loaded;
  await inView("south.txt");
  await goToFile("north.txt");
  await inEditor();
  // After the reload only the file in view has been shown again. The letters follow the key at
  // once, and must land in south.txt, not in north.txt, which had the keys until now.
  await keys("Control", "Tab");
  await type("below");
  await soon(() => readFile(south, "utf8")).toContain("below");
  for (const file of [south, north]) {
    await goToFile(path.basename(file));
    await inEditor();
    await keys("Control", "w");
    await rm(file);
  }
});

it("takes what is typed as soon as a new file has its name, indented as the project wants it", async () => {
  const settings = path.join(project, ".editorconfig");
  await writeFile(settings, "[*]\nindent_style = tab\n");
  // The name, its Enter and the text are sent as one stream, with no wait for the editor in
  // between. The expected texts hold the tab from the settings and the closing brackets, neither
  // of which was typed. In the YAML file two spaces stand instead of a tab.
  for (const [name, typed, whole] of [
    ["born.ts", "{\nlight();", "{\n\tlight();\n}"],
    // The first ones of their languages.
    ["born.scss", "a {\nb {", "a {\n\tb {}\n}"],
    ["born.md", "It's on", "It's on"],
    ["born.json", "{\n[1", "{\n\t[1]\n}"],
    ["born.toml", "a = [\n1", "a = [\n\t1\n]"],
    // Tabs would break this one.
    ["born.yml", "on:\npush:", "on:\n  push:"],
  ] as const) {
    await press("New File");
    await app.page.waitForSelector(".fx-naming input:focus");
    await type(`${name}\n${typed}`);
    const file = path.join(project, name);
    // Until the file is made, reading it fails. That counts as null, so the poll goes on.
    await soon(() => readFile(file, "utf8").catch(() => null)).toBe(whole);
    await keys("Control", "w");
    await rm(file);
  }
  await rm(settings);
});

it("indents with Tab in a new file, wherever the caret was in the one before", async () => {
  const before = await openNew("before.ts", "");
  // Behind a word, Tab takes what is offered.
  await type("light");
  await soon(() => readFile(before, "utf8")).toBe("light");
  const file = await openNew("after.ts", "");
  // In an empty file there is no word to complete, so Tab has to indent, although the caret in the
  // file before stood behind "light" where it means something else.
  await keys("Tab");
  await type("on");
  await soon(() => readFile(file, "utf8")).toBe("  on");
  for (const each of [file, before]) {
    await keys("Control", "w");
    await rm(each);
  }
});

it("keeps what is typed while a file is made or renamed, however long that takes", async () => {
  const usual = await app.page.evaluateHandle(() => window.fetch);
  // Each request of the page starts half a second late. The usual fetch comes in as a handle, so
  // the same function can be put back afterwards.
  await app.page.evaluate((fetchNow) => {
    const late = () => new Promise((resolve) => setTimeout(resolve, 500));
    window.fetch = (...asked) => late().then(() => fetchNow(...asked));
  }, usual);
  /** As fingers do: no key is down between two letters. */
  const typeSlowly = async (text: string) => {
    for (const letter of text) {
      await type(letter);
      await new Promise((resolve) => setTimeout(resolve, 60));
    }
  };
  const textOf = (name: string) => readFile(path.join(project, name), "utf8").catch(() => null);
  await press("New File");
  await app.page.waitForSelector(".fx-naming input:focus");
  const typed = "const on = 1;\nconst off = 0;\n";
  // The text behind the name has 29 characters. At 60 milliseconds each that takes about 1.7
  // seconds, longer than the delay of one request, so letters come both before and after the
  // answer.
  await typeSlowly(`late.ts\n${typed}`);
  await soon(() => textOf("late.ts")).toBe(typed);

  await keys("Control", "Shift", "e");
  await app.page.waitForSelector(".fx-tree:focus");
  await keys("F2");
  await app.page.waitForSelector(".fx-tree input:focus");
  await keys("Control", "a");
  await type("later.ts\n");
  // The new name has just been confirmed and its request is still held back. The text typed from
  // here on belongs to a file whose name is changing, and has to turn up whole under the new one.
  await app.page.click(".epane .view-lines");
  const more = "const dim = 2;\nconst dark = 3;\nconst out = 4;\n";
  await typeSlowly(more);
  await soon(() => textOf("later.ts")).toBe(typed + more);
  await app.page.evaluate((fetchNow) => {
    window.fetch = fetchNow;
  }, usual);
  await keys("Control", "w");
  await rm(path.join(project, "later.ts"));
});

it("says why a text can't be formatted, and why a name can't be changed", async () => {
  const settings = path.join(project, "prettier.config.mjs");
  await writeFile(settings, "export default {};\n");
  await goToFile("coast");
  await inEditor();
  await keys("Shift", "Alt", "f");
  await app.page.locator("::-p-text(npx prettier --write 'src/coast.ts')").wait();
  await rm(settings);
  const config = path.join(project, ".editorconfig");
  await writeFile(config, "[*]\nend_of_line = crlf\n");
  // With the Prettier settings gone and line ends set to CRLF, formatting goes through, and each
  // of the three line breaks is written as two characters.
  await keys("Shift", "Alt", "f");
  await keys("Control", "s");
  const coast = () => readFile(path.join(project, "src", "coast.ts"), "utf8");
  await soon(coast).toBe('import { lamp } from "./lamp.ts";\r\n\r\nlamp(3);\r\n');
  await rm(config);
  // The file ends with a line break, so the caret is now in an empty line and there is no name to
  // change. One line up it stands at the start of lamp(3), which is one.
  await keys("Control", "End");
  await keys("F2");
  await app.page.locator("::-p-text(Put the cursor on a name to change it.)").wait();
  await keys("ArrowUp");
  await keys("F2");
  await app.page.waitForSelector(".rename-box input:focus");
  await keys("Control", "a");
  await type("my lamp");
  await keys("Enter");
  await app.page.locator("::-p-text(“my lamp” can’t be a name.)").wait();
  await keys("Control", "w");
  // The tab is closed first, then git puts back the committed text with its plain line ends, which
  // later tests look for.
  git("checkout", "-q", "src/coast.ts");
  await soon(tabs).toEqual(["lamp.ts", "README.md*"]);
});

it("takes a new name to its end while others write to the file", async () => {
  const lamp = await openNew("wick.ts", "const wick = 1;\nconsole.log(wick);\n");
  // The first step ends behind "const", the second behind "wick", so the caret touches the name to
  // be changed.
  for (const _word of ["const", "wick"]) await keys("Control", "ArrowRight");
  // The box comes a moment later.
  await keys("F2");
  await keys("Control", "a");
  await type("fla");
  await app.page.waitForSelector(".rename-box input:focus");
  // The added comment pushes both places of the name one line down while the box is open. The new
  // name has to follow the text, not the line numbers from when F2 was pressed.
  await writeFile(lamp, "// Theirs.\nconst wick = 1;\nconsole.log(wick);\n");
  await writeFile(path.join(project, "new.txt"), "");
  // By then the window has heard of both.
  await app.page.waitForSelector(".fx-row ::-p-text(new.txt)");
  await type("me");
  await keys("Enter");
  await soon(() => readFile(lamp, "utf8")).toBe("// Theirs.\nconst flame = 1;\nconsole.log(flame);\n");
  await keys("Control", "w");
  await rm(path.join(project, "new.txt"));
  await rm(lamp);
});

it("stands beside what others have written after a step back", async () => {
  const list = await openNew("list.txt", "one\ntwo\n");
  await keys("End");
  await keys("Enter");
  await type("mine");
  await soon(() => readFile(list, "utf8")).toBe("one\nmine\ntwo\n");
  // Somebody else puts a line between "one" and the user's "mine", which moves the user's text
  // without being a step of the user's own.
  await writeFile(list, "one\ncall Tom\nmine\ntwo\n");
  await app.page.waitForSelector(".view-line ::-p-text(Tom)");
  await keys("Control", "z");
  await type("!");
  // The step back removes "mine" and its line but leaves "call Tom". The caret then stands behind
  // the others' line, so the "!" ends up there and not behind "one".
  await soon(() => readFile(list, "utf8")).toBe("one\ncall Tom!\ntwo\n");
  await keys("Control", "w");
  await rm(list);
});

it("follows what other programs do in the folder", async () => {
  const shown = (selector: string) => app.page.$$eval(selector, (all) => all.map((one) => one.textContent));
  const readme = path.join(project, "README.md");
  await writeFile(readme, "# Harbour\n");
  await writeFile(path.join(project, "new.txt"), "");
  await soon(async () => (await shown(".epane .view-lines")).join()).toContain("Harbour");
  // A row's text is the name with git's mark right behind it: M for a changed file, U for one that
  // git doesn't track.
  await soon(() => shown(".fx-row")).toEqual(expect.arrayContaining(["README.mdM", "new.txtU"]));
  await rm(path.join(project, "new.txt"));
  git("checkout", "-q", "README.md");
  // The list has to match exactly, so this also fails if an earlier test has left a file behind.
  // lamp.ts keeps its M because of the line from the first test.
  await soon(() => shown(".fx-row")).toEqual(["src", "coast.ts", "lamp.tsM", "README.md"]);
});

it("lists what the compiler finds, each once", async () => {
  const coast = path.join(project, "src", "coast.ts");
  const found = () => app.page.$$eval(".eproblem", (rows) => rows.map((row) => row.textContent));
  await goToFile("coast");
  await inEditor();
  await writeFile(coast, "export const coast = { east: 1, east: 2 };\n");
  await press("1 errors, 0 warnings");
  await soon(found).toEqual(["An object literal cannot have multiple properties with the same name.[1:33]"]);
  await writeFile(coast, "export const coast = (1;\n");
  await soon(found).toEqual(["')' expected.[1:24]"]);
  git("checkout", "-q", "src/coast.ts");
  await keys("Control", "w");
  // Rules that the build brings along are none of them.
  const styles = await openNew(
    "style.css",
    "@theme {\n  --lamp: red;\n}\n.lamp {\n  @apply lit;\n  colr: red;\n}\n",
  );
  await soon(found).toEqual(["Unknown property: 'colr'[6:3]"]);
  await press("0 errors, 1 warnings");
  await keys("Control", "w");
  await rm(styles);
  await goToFile("readme");
  await inEditor();
});

it("finds a text in all files, and goes there", async () => {
  await keys("Control", "Shift", "f");
  await app.page.waitForSelector(".search-query input:focus");
  // The open bracket would be no valid regular expression, so the search has to take the text as
  // it is. In the selector below the brackets are escaped for the same reason.
  await type("lamp(");
  await keys("Enter");
  await pressElement(app.page, ".result ::-p-text(lamp\\(3\\);)");
  await soon(tabs).toEqual(["lamp.ts", "README.md", "coast.ts*"]);
  await app.page.locator(".estatus ::-p-text(Ln 3)").wait();
  // In the explorer, keys then mean that file.
  await keys("Control", "Shift", "e");
  await app.page.waitForSelector(".fx-tree:focus");
  await keys("F2");
  await soon(() => app.page.$eval(".fx-tree input", (field) => field.value)).toBe("coast.ts");
  await keys("Escape");
  // Whoever gives up one action on a file still means that file with the next.
  await keys("Delete");
  await app.page.waitForSelector(".modal ::-p-text(coast.ts)");
  await keys("Escape");
  await app.page.waitForSelector(".modal", { hidden: true });
  // Who looks at a file still has the keys in the tree; pressed twice, it takes them.
  const row = (name: string) => app.page.locator(`.fx-tree ::-p-text(${name})`);
  await row("README.md").click();
  await soon(tabs).toEqual(["lamp.ts", "README.md*", "coast.ts"]);
  await app.page.locator(".etab ::-p-text(lamp.ts)").click();
  await inEditor();
  await soon(tabs).toEqual(["lamp.ts*", "README.md", "coast.ts"]);
  await row("README.md").click();
  await soon(tabs).toEqual(["lamp.ts", "README.md*", "coast.ts"]);
  await keys("Delete");
  await app.page.waitForSelector(".modal ::-p-text(README.md)");
  await keys("Escape");
  await app.page.waitForSelector(".modal", { hidden: true });
  await row("coast.ts").click({ count: 2 });
  await inEditor();
  // A pane that closes hands them back.
  await keys("Control", "Shift", "e");
  await app.page.waitForSelector(".fx-tree:focus");
  await keys("Control", "b");
  await inEditor();
  // Shows the side pane again, which was hidden just before; the next test searches in it and
  // later ones read the explorer.
  await keys("Control", "b");
});

it("shows a line that was looked for in the middle, and then the last file where one was", async () => {
  const long = path.join(project, "long.ts");
  const text = `${"\n".repeat(199)}const beacon = 1;${"\n".repeat(100)}`;
  await writeFile(long, text);
  await goToFile("coast");
  await inEditor();
  await keys("Control", "Home");
  await keys("ArrowDown");
  await keys("Control", "Shift", "f");
  await app.page.waitForSelector(".search-query input:focus");
  await keys("Control", "a");
  await type("beacon");
  await keys("Enter");
  await pressElement(app.page, ".result ::-p-text(beacon)");
  await app.page.locator(".estatus ::-p-text(Ln 200)").wait();
  // Tells how far down the editor the caret is, from 0 at the top to 1 at the bottom. Without a
  // caret on the screen it gives 0, which is not near the middle, so the poll tries again.
  const place = () =>
    app.page.$eval(".epane .monaco-editor", (editor) => {
      const [whole, cursor] = [editor, editor.querySelector(".cursor")].map((one) =>
        one?.getBoundingClientRect(),
      );
      return whole && cursor ? (cursor.top - whole.top) / whole.height : 0;
    });
  // One digit means a difference of less than 0.05, so the line may be slightly off the exact
  // middle. The check after the others' change uses three digits, less than 0.0005, as nothing may
  // move visibly.
  await soon(place).toBeCloseTo(0.5, 1);
  await inEditor();
  // It stays there, whatever others write above it.
  const before = await place();
  await writeFile(long, `${"// theirs\n".repeat(40)}${text}`);
  await app.page.locator(".estatus ::-p-text(Ln 240)").wait();
  await soon(place).toBeCloseTo(before, 3);
  await keys("Control", "w");
  await app.page.locator(".estatus ::-p-text(Ln 2)").wait();
  await rm(long);
});

it("lets the model edit, takes one change of two, and takes it back in one step", async () => {
  await goToFile("lamp.ts");
  await inEditor();
  await keys("Control", "a");
  await keys("Control", "k");
  await app.page.waitForSelector(".iedit input:focus");
  await type("replace light with beam");
  await keys("Enter");
  await app.page.locator("::-p-text(Reviewing change · lamp.ts)").wait();
  // What isn't decided is in no file.
  expect(await lamp()).toContain("const light");
  await app.page.waitForSelector(".iedit .monaco-editor.focused");
  // The first change is left out and the second is taken. So the declaration still says light
  // while the return says beam.
  await keys("n");
  await keys("Enter");
  await soon(lamp).toContain("const light = power * 2;\n\n  return beam;");
  await inEditor();
  // One step back brings the file to what it was before the edit, including the line added by the
  // first test.
  await keys("Control", "z");
  await soon(lamp).toBe(`// Lights the coast\n${LAMP}`);
});

it("takes the keys back to the model's edit when asked, and leaves them with whoever writes elsewhere", async () => {
  const { page } = app;
  await keys("Control", "k");
  await page.waitForSelector(".iedit input:focus");
  await page.locator(".epane .view-line").click();
  await inEditor();
  await keys("Control", "a");
  await keys("Control", "k");
  await page.waitForSelector(".iedit input:focus");
  await type("replace light with beam");
  await keys("Enter");
  // The user leaves while the answer is still on its way. The edit that then appears must not draw
  // the keys to itself, so the wait below asks only for its editor, not for a focused one.
  await page.focus(".composer textarea");
  await page.locator("::-p-text(Reviewing change · lamp.ts)").wait();
  await page.waitForSelector(".iedit .monaco-editor");
  await type("any news");
  await soon(() => page.$eval(".composer textarea", (field) => (field as HTMLTextAreaElement).value)).toBe(
    "any news",
  );
  // It waits while the user looks something up.
  await goToFile("readme");
  await inEditor();
  await goToFile("lamp.ts");
  await page.waitForSelector(".iedit .monaco-editor.focused");
  await keys("Escape");
  await page.waitForSelector(".iedit", { hidden: true });
  expect(await lamp()).toBe(`// Lights the coast\n${LAMP}`);
  // The message box is emptied, since a later test compares its whole text with "Light it".
  await fillIn(page, ".composer textarea", "");
  await page.locator(".epane .view-line").click();
});

it("brings back the folder as it was at a checkpoint", async () => {
  await press("Checkpoints");
  await type("Before the storm");
  await keys("Enter");
  await app.page.locator("::-p-text(full tree)").wait();
  // lamp.ts differs from the commit and coast.ts doesn't. Getting both back as they were shows
  // that the checkpoint kept the folder's own state and not just the committed one.
  await writeFile(path.join(project, "src", "lamp.ts"), "broken\n");
  await writeFile(path.join(project, "src", "coast.ts"), "broken\n");
  await press("Restore Before the storm");
  await soon(lamp).toBe(`// Lights the coast\n${LAMP}`);
  expect(await readFile(path.join(project, "src", "coast.ts"), "utf8")).toContain("lamp(3)");
  await app.page.waitForSelector(".cps", { hidden: true });
});

it("lets whoever asks for a new agent type on at once", async () => {
  const file = await openNew("mine.txt", "mine\n");
  await keys("Control", "n");
  // Nothing waits between the key and the text. Letters that came too early for the message box
  // would go into mine.txt, so that file is checked as well.
  await type("Light it");
  expect(await app.page.$eval(".composer-text:focus", (field) => (field as HTMLTextAreaElement).value)).toBe(
    "Light it",
  );
  await keys("Control", "a");
  await keys("Backspace");
  await press("Editor View");
  expect(await readFile(file, "utf8")).toBe("mine\n");
  await inView("mine.txt");
  await keys("Control", "w");
  await rm(file);
});

const isShown = (selector: string) => app.page.$eval(selector, (part) => part.checkVisibility());
/**
 * Several terminals can be in the page at once with all but one hidden, so only a focused field in
 * a visible one counts.
 */
const inShell = () => app.page.waitForSelector(".eterms-view:not([hidden]) .xterm textarea:focus");
async function openTerminal(): Promise<void> {
  await keys("Control", "`");
  await inShell();
}

const inComposer = async () => (await app.page.waitForSelector(".composer textarea"))?.focus();
/**
 * The keys go to the message box first: in a terminal, Control and R could be taken by the shell,
 * which commonly uses them to search its history.
 */
async function reload(): Promise<void> {
  await inComposer();
  await keys("Control", "r");
}

it("takes the message of a commit as soon as its view is asked for", async () => {
  await goToFile("coast.ts");
  await inEditor();
  const code = () => app.page.$eval(".epane .view-lines", (lines) => lines.textContent);
  await soon(code).toContain("lamp(3)");
  const before = await code();
  await keys("Control", "Shift", "g");
  // Typed before anybody knows that the field is there. The text of coast.ts is compared before
  // and after, because lost letters would land in it.
  await type("Light the coast");
  const message = () =>
    app.page.$eval(".eside .commit textarea", (field) => (field as HTMLTextAreaElement).value);
  await soon(() => message().catch(() => "")).toBe("Light the coast");
  expect(await code()).toBe(before);
  await fillIn(app.page, ".eside .commit textarea", "");
  await keys("Control", "Shift", "e");
});

it("takes an editor's keys, and closes no window with a command at work", async () => {
  const { page, shell } = app;
  await goToFile("readme");
  await inEditor();
  const before = await tabs();
  await keys("Control", "w");
  await soon(async () => (await tabs()).length).toBe(before.length - 1);
  await keys("Control", "b");
  await soon(() => isShown(".eside")).toBe(false);
  await keys("Control", "Shift", "e");
  await soon(() => isShown(".eside")).toBe(true);

  await openTerminal();
  // The shell drops the two quotes, so "begun" appears only in the output and never in the typed
  // line. Waiting for it proves that the line has run. The sleep in the background is the command
  // at work.
  await type("sleep 600 & echo be''gun\n");
  await soon(() => page.$eval(".eterminal .xterm-rows", (rows) => rows.textContent)).toContain("begun");
  // With this option the page may ask before it closes, and the call doesn't wait for the closing.
  // An exit code of null below means that the application is still running.
  await page.close({ runBeforeUnload: true });
  await press("Keep Running");
  expect(shell.exitCode).toBeNull();
  await keys("Control", "`");
  await goToFile("lamp.ts");
});

it("types in the terminal that the user turns to", async () => {
  const { page } = app;
  await openTerminal();
  await press("New terminal");
  await inShell();
  const loaded = page.waitForNavigation();
  await reload();
  await loaded;
  // A click on the terminal that is shown already gives it the keys, too.
  for (const name of ["Terminal 2", "Terminal 1", "Terminal 1"]) {
    await inComposer();
    await page.locator(`.eterms-tab ::-p-text(${name})`).click();
    await inShell();
  }
  await inComposer();
  await keys("Control", "`");
  await inShell();
  await inComposer();
  const room = await page.waitForSelector(".eterms-view:not([hidden]) .term-kind:not([hidden])");
  await room?.click({ offset: { x: 7, y: 30 } });
  await inShell();
  await type("sleep 602 & echo be''gun\n");
  await page.waitForSelector(".eterms-view:not([hidden]) .xterm-rows ::-p-text(begun)");
  // The locator looks for the active tab at each click, so the same one closes Terminal 1 first
  // and Terminal 2 later. The first has a command running and asks. The second has none and goes
  // at once, and with one terminal left the list disappears.
  const close = page.locator('.eterms-tab.is-active [aria-label="Close terminal"]');
  await close.click();
  await press("Keep Running");
  await inShell();
  await page.locator(".eterms-tab ::-p-text(Terminal 2)").click();
  await close.click();
  await page.waitForSelector(".eterms-list", { hidden: true });
  await inShell();
  await keys("Control", "`");
});

it("leaves the keys in the terminal while the desktop makes the window smaller than it can be", async () => {
  const { page } = app;
  const height = 800;
  await page.setViewport({ width: 1280, height });
  await openTerminal();
  // The two widths follow each other without a pause, and the text is typed right after. If the
  // layout took the focus away when it changed, the shell would never print "still".
  await page.setViewport({ width: 700, height });
  await page.setViewport({ width: 880, height });
  await type("echo st''ill\n");
  await page.waitForSelector(".eterms-view:not([hidden]) .xterm-rows ::-p-text(still)");
  await page.setViewport(null);
  await keys("Control", "`");
});

it("asks before a command ends with the page", async () => {
  const { page } = app;
  await openTerminal();
  await press("New terminal");
  await press("Commands", "radio");
  await page.waitForSelector(".term-input input:focus");
  await type("sleep 601\n");
  await press("Allow");
  await page.waitForSelector(".term-input button");
  // No navigation is awaited here, because the question holds the page back. The field that is
  // still disabled afterwards shows that the command has gone on.
  await reload();
  await page.locator('aria/Stop and Reload[role="button"]').wait();
  await press("Keep Running");
  await page.waitForSelector(".term-input input:disabled");
  await press("Stop");
  await press("Shell", "radio");
  await inShell();
  await keys("Control", "`");
});

it("keeps a shell and its single commands while the other kind is shown", async () => {
  const { page } = app;
  await openTerminal();
  // The line is left without Enter. Only if the shell keeps it while the other kind is shown can
  // "way" complete it to "halfway".
  await type("echo ha''lf");
  await press("Commands", "radio");
  await page.waitForSelector(".term-input input:focus");
  await type("echo one");
  await press("Shell", "radio");
  await inShell();
  await type("way\n");
  await page.waitForSelector(".eterms-view:not([hidden]) .xterm-rows ::-p-text(halfway)");
  await press("Commands", "radio");
  const command = await page.waitForSelector(".term-input input:focus");
  expect(await command?.evaluate((field) => (field as HTMLInputElement).value)).toBe("echo one");
  await press("Shell", "radio");
  await inShell();
  await keys("Control", "`");
});

it("leaves the keys where the user has gone while a single command ran", async () => {
  const { page } = app;
  await openTerminal();
  await press("Commands", "radio");
  await page.waitForSelector(".term-input input:focus");
  // The field still holds "echo one" from the test before, so it is selected and typed over.
  await keys("Control", "a");
  await type("sleep 2\n");
  await press("Allow");
  await page.waitForSelector(".term-input input:disabled");
  // The user leaves while the command runs. When it ends, the field is enabled again, and that
  // must not call the keys back from the message box.
  await inComposer();
  await page.waitForSelector(".term-input input:enabled");
  await type("Light it");
  const goal = ".composer textarea:focus";
  expect(await page.$eval(goal, (field) => (field as HTMLTextAreaElement).value)).toBe("Light it");
  await keys("Control", "a");
  await keys("Backspace");
  await press("Ask", "tab");
  await page.waitForSelector('[aria-label="Question"]:focus');
  await press("Agent", "tab");
  await page.waitForSelector(goal);
  await press("Shell", "radio");
  await inShell();
  await keys("Control", "`");
});

it("goes on where somebody types when the page comes back from a crash, or nowhere", async () => {
  const text = Array.from({ length: 60 }, (_, line) => `line ${line + 1}\n`).join("");
  const file = await openNew("crash.txt", text);
  const crash = async () => {
    // Picks the processes that draw this instance's pages: the temporary folder in the command
    // line tells them from those of other programs. Each line starts with the process number,
    // which parseInt reads up to the first other character.
    const isPage = (line: string) =>
      line.includes(home) && line.includes("--type=renderer") && !line.includes("--extension-process");
    for (const line of commandLines().filter(isPage)) process.kill(Number.parseInt(line, 10), "SIGSEGV");
    await app.reconnect();
  };
  for (let line = 1; line < 40; line++) await keys("ArrowDown");
  await keys("End");
  await type(" own");
  const place = () => app.page.evaluate(() => localStorage.getItem("tarnwick.editor.places"));
  await soon(place).toContain('"lineNumber":40,"column":12');
  await soon(() => readFile(file, "utf8")).toContain("line 40 own\n");
  await crash();
  await inEditor();
  await type(" words");
  const written = text.replace("line 40", "line 40 own words");
  await soon(() => readFile(file, "utf8")).toBe(written);

  // The file in view is deleted before the second crash, so the page can't return to it and shows
  // crash.txt instead. Nobody was typing there, so the letters must go nowhere and the text stays
  // as it was.
  const gone = await openNew("gone.txt", "");
  await rm(gone);
  await crash();
  await inView("crash.txt");
  await type("lost");
  await keys("Control", "s");
  expect(await readFile(file, "utf8")).toBe(written);
  await keys("Control", "w");
  await rm(file);
});

it("runs the code editor's own commands from the window's list", async () => {
  const file = await openNew("sorted.txt", "b\na\n");
  await keys("Control", "a");
  await keys("F1");
  await app.page.waitForSelector(".palette-row");
  await type("sort lines asc");
  await keys("Enter");
  // The selection reaches the empty last line. Trimming keeps the check to the order of the two
  // words, wherever that empty line ends up.
  await soon(async () => (await readFile(file, "utf8")).trim()).toBe("a\nb");
  await keys("Control", "w");
  await rm(file);
});

it("opens a file by a double click, whatever waits to be saved", async () => {
  const { page } = app;
  await saveByHand(page);
  await goToFile("coast");
  await page.locator(".etab.is-active ::-p-text(coast.ts)").wait();
  await inEditor();
  await type("// High\n");
  await page.waitForSelector(".etab.is-active .fview-dirty");
  const row = await page.waitForSelector('.eside [role="treeitem"] ::-p-text(README.md)');
  // The place is taken once, and all clicks go to it. The first click makes the note about unsaved
  // text appear; the double click at the same spot still has to open README.md, as a user's hand
  // wouldn't follow a row that moves.
  const { x, y } = await (row as ElementHandle).clickablePoint();
  await page.mouse.click(x, y);
  await page.waitForSelector(".fside-unsaved");
  await page.mouse.click(x, y, { count: 2 });
  await inEditor();
  await type("Low");
  const shown = () => page.$eval(".epane .view-lines", (lines) => lines.textContent ?? "");
  await soon(shown).toContain("Low");
  await keys("Control", "s");
  await soon(() => readFile(path.join(project, "README.md"), "utf8")).toContain("Low");
  await goToFile("lamp.ts");
});

it("starts again with the files that were open, and with what was not saved", async () => {
  const settings = JSON.stringify({ autoSave: "off" });
  // The setting is written straight to the page's storage and the page is loaded anew to read it.
  // From here on typed text stays out of the file until it is saved.
  await app.page.evaluate((value) => localStorage.setItem("tarnwick.editor", value), settings);
  await app.page.reload();
  await inView("lamp.ts");
  await inEditor();
  await keys("Control", "End");
  await type("// not saved");
  await app.page.waitForSelector(".etab .fview-dirty");
  const before = await tabs();
  const wish = ".iedit input:focus";
  await keys("Control", "k");
  await app.page.waitForSelector(wish);
  // The wish is typed but not sent, so that an unfinished one is there when the application stops.
  await type("dim it");

  await app.stop();
  app = await startTarnwick({ home, env });
  await inView("lamp.ts");
  expect(await tabs()).toEqual(before);
  const shown = () => app.page.$eval(".epane .view-lines", (lines) => lines.textContent ?? "");
  // The editor may show a space as a non-breaking one, which \s matches too.
  await soon(shown).toMatch(/not\ssaved/);
  await app.page.locator(".estatus ::-p-text(Ln 7)").wait();
  expect(await lamp()).toBe(`// Lights the coast\n${LAMP}`);
  await inEditor();
  await keys("Control", "k");
  await app.page.waitForSelector(wish);
  expect(await app.page.$eval(wish, (field) => (field as HTMLInputElement).value)).toBe("dim it");
});

// The ways to leave are functions, because this table is built before the application has started
// and app is a new one after each run.
it.each([
  ["the window closes", () => app.page.close({ runBeforeUnload: true })],
  ["a signal ends the application", async () => void app.shell.kill("SIGTERM")],
  [
    "the user saves by hand and closes the window",
    async () => {
      await saveByHand(app.page);
      await keys("Control", "s");
      await app.page.close({ runBeforeUnload: true });
    },
  ],
  [
    "the user closes the file and quits",
    async () => {
      await keys("Control", "w");
      await keys("Control", "q");
    },
  ],
])("has saved the last key when %s at once", async (way, leave) => {
  // Takes away the settings of the earlier tests, so each run begins with the usual way of saving;
  // one of the ways then turns to saving by hand itself.
  await app.page.evaluate(() => localStorage.removeItem("tarnwick.editor"));
  await app.page.reload();
  await app.page.waitForSelector(".epane, .epane-empty");
  await goToFile("coast");
  await inView("coast.ts");
  await inEditor();
  await keys("Control", "Home");
  await type(`// Until ${way}\n`);
  // Listens before anything ends the process, so a quick exit isn't missed. Once it has ended
  // nothing more can be written by it, which is why a single read is enough below.
  const ended = once(app.shell, "exit");
  await leave();
  await ended;
  expect(await readFile(path.join(project, "src", "coast.ts"), "utf8")).toContain(`// Until ${way}\n`);
  await app.stop();
  // Starts anew for the next way to leave, and after the last one for the cleanup, which stops
  // whatever app holds.
  app = await startTarnwick({ home, env });
});

/**
 * The long limit leaves time for a start or a reload. The tests above can use this constant
 * because they run after the whole module has been read.
 */
const inView = (name: string) =>
  app.page.locator(`.etab.is-active ::-p-text(${name})`).setTimeout(60_000).wait();
