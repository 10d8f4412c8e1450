/** Every process is killed in the middle of an agent's run: the thread tells the truth, and goes on without a restart. */
import { once } from "node:events";
import { existsSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from "node:fs";
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import { commandLines } from "../system/testing/commandLines.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { fillIn, openProject, pressElement, pressNamed, sayTo, signIn } from "./userSteps.ts";

let home: string;
let project: string;
let app: Tarnwick;
const start = async () => {
  app = await startTarnwick({ home, env: { TARNWICK_MODELS_URL: "practice" } });
};

beforeAll(async () => {
  home = await mkdtemp(path.join(tmpdir(), "tarnwick-crashes-"));
  project = path.join(home, "project");
  await mkdir(project);
  await start();
  await signIn(app);
  await openProject(app.page, project);
  await say('say "ready"');
  await press("Yes, trust folder");
  await app.page.waitForSelector(".thread");
});
afterAll(async () => {
  await app?.stop();
  await rm(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
});

const press = (name: string) => pressNamed(app.page, name);
const say = (text: string) => sayTo(app.page, text);
const threadText = () => app.page.$eval(".thread", (thread) => thread.textContent ?? "").catch(() => "");
const shows = (text: string | RegExp) => expect.poll(threadText).toMatch(text);
/** Once in the message, once in the answer. */
const answers = (text: string) => shows(new RegExp(`${text}[\\s\\S]*${text}`));

/** A run that takes long enough to be cut; it begins a thread of its own. */
async function begin(name: string): Promise<void> {
  await pressElement(app.page, ".aw-nav .aw-entry");
  await say(
    `create ${name}-1.txt with "a" then wait 5 seconds then create ${name}-2.txt with "b" then say "${name} done"`,
  );
  await shows(`${name}-1.txt`);
  await expect.poll(() => made(name, 1)).toBe(true);
}
const made = (name: string, part: number) => existsSync(path.join(project, `${name}-${part}.txt`));

async function goesOn(name: string): Promise<void> {
  await say(`say "${name} goes on"`);
  await answers(`${name} goes on`);
  await shows("Completed");
}

const childrenOf = (pid: number | undefined): number[] =>
  readFileSync(`/proc/${pid}/task/${pid}/children`, "utf8").trim().split(" ").map(Number);

/** Kills the shell's own child that was started in that folder or with that command. */
function killChild(name: string): void {
  const found = childrenOf(app.shell.pid).find((child) =>
    `${readlinkSync(`/proc/${child}/cwd`)} ${readFileSync(`/proc/${child}/cmdline`)}`.includes(name),
  );
  if (!found) throw new Error(`${name} doesn't run.`);
  process.kill(found, "SIGKILL");
}

it("the local service", async () => {
  await begin("service");
  killChild("tarnwick-orchestrator");
  await shows("restarted while this was running");
  expect(await threadText()).not.toContain("Completed");
  await goesOn("service");
});

it("the local service, while a command runs for the window: it doesn't run again", async () => {
  const file = path.join(await mkdtemp(path.join(home, "command-")), "ran");
  const outcome = app.page.evaluate(
    async (address, cmd) => {
      const run = (command: string) =>
        fetch(`${address}/v1/workspace/exec`, {
          method: "POST",
          headers: { "content-type": "application/json" },
          body: JSON.stringify({ cmd: command, cwd: "", root: "" }),
        }).then((reply) => reply.text());
      // Browsers repeat only what they sent on a connection that had answered before.
      await run("true");
      return run(cmd).catch(() => "cut off");
    },
    app.orchestratorUrl,
    `echo once >> '${file}'; until [ -e '${file}.end' ]; do sleep 0.1; done`,
  );
  await expect.poll(() => existsSync(file), { interval: 1 }).toBe(true);
  killChild("tarnwick-orchestrator");
  expect(await outcome).toBe("cut off");
  expect(readFileSync(file, "utf8")).toBe("once\n");
  writeFileSync(`${file}.end`, "");
});

it("the control plane", async () => {
  await begin("models");
  killChild("tarnwick-control-plane");
  await answers("models done");
  expect(made("models", 2)).toBe(true);
  await goesOn("models");
});

it("the page", async () => {
  await begin("page");
  const renderers = commandLines().filter(
    (line) => line.includes(home) && /--type=renderer/.test(line) && !/--extension-process/.test(line),
  );
  for (const line of renderers) process.kill(Number.parseInt(line, 10), "SIGKILL");
  await app.reconnect();
  await answers("page done");
  expect(made("page", 2)).toBe(true);
  await goesOn("page");
});

it("the browser", async () => {
  await begin("browser");
  await fillIn(app.page, ".thread textarea", "not sent yet");
  const stored = () => app.page.evaluate(() => localStorage.getItem("tarnwick.drafts"));
  await expect.poll(stored).toContain("not sent yet");
  // The shell, which keeps it for the next browser, hears of it a little later.
  await delay(1000);
  killChild("--remote-debugging-pipe");
  await app.reconnect();
  const draft = () => app.page.$eval(".thread textarea", (field) => field.value).catch(() => "");
  await expect.poll(draft).toBe("not sent yet");
  // With keys, as a user does: a text that is only set to nothing comes back with the next drawing.
  await app.page.click(".thread textarea", { count: 3 });
  await app.page.keyboard.press("Backspace");
  await answers("browser done");
  expect(made("browser", 2)).toBe(true);
  await goesOn("browser");
});

it("the shell", async () => {
  await begin("shell");
  app.shell.kill("SIGKILL");
  await once(app.shell, "exit");
  await app.stop();
  await start();
  await shows("restarted while this was running");
  expect(await threadText()).toContain("shell-1.txt");
  expect(made("shell", 2)).toBe(false);
  await goesOn("shell");
});

it("all of them at once, as in a power cut", async () => {
  const folder = path.join(app.userData, "browser/Default/Local Storage/leveldb");
  const written = () => {
    const logs = readdirSync(folder).filter((name) => name.endsWith(".log"));
    return logs.map((name) => readFileSync(path.join(folder, name), "latin1")).join();
  };
  // Left to itself, the browser writes the first change down after seconds and the next ones after minutes.
  for (const text of ["first words", "not sent yet"]) {
    await fillIn(app.page, ".thread textarea", text);
    await expect.poll(written).toContain(text);
  }
  for (const child of childrenOf(app.shell.pid)) process.kill(child, "SIGKILL");
  app.shell.kill("SIGKILL");
  await once(app.shell, "exit");
  await app.stop();
  await start();
  const draft = () => app.page.$eval(".thread textarea", (field) => field.value).catch(() => "");
  await expect.poll(draft).toBe("not sent yet");
});

it("the browser's own storage, which it gives up when a full disk refuses a few writes", async () => {
  await fillIn(app.page, ".thread textarea", "written on a full disk");
  // The field waits for a pause.
  await delay(1000);
  await app.stop();
  await rm(path.join(app.userData, "browser/Default/Local Storage"), { recursive: true });
  await start();
  const draft = () => app.page.$eval(".thread textarea", (field) => field.value).catch(() => "");
  await expect.poll(draft).toBe("written on a full disk");
});
