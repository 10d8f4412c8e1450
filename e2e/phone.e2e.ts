/** Phones beside the computer: its agents' questions, and what is left for them when remote control ends. */
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { openProject, pressNamed, runCommand, sayTo, signIn } from "./userSteps.ts";

/**
 * The parts of a device's reply that these tests read. `question_id` is there while an agent waits
 * for an answer.
 */
interface Seen {
  agents: { id: string; lines: { kind: string; text: string }[]; question_id?: string }[];
  commands: { text: string; state: string }[];
}

/**
 * Made here and not by the harness, so that a second start finds what the first one left.
 */
let home: string;
let app: Tarnwick;
/**
 * Taken from the sign-in at the start and used unchanged after the restart, so the session has to
 * outlive the application.
 */
let cookie: string;
/**
 * Replaces `app`. The helpers below read it at each call and so reach the new one after a restart.
 */
const start = async () => {
  app = await startTarnwick({ home, env: { TARNWICK_MODELS_URL: "practice" } });
};
beforeAll(async () => {
  home = await mkdtemp(path.join(tmpdir(), "tarnwick-phone-"));
  await mkdir(path.join(home, "project"));
  await start();
  cookie = await signIn(app);
  await openProject(app.page, path.join(home, "project"));
});
afterAll(async () => {
  await app?.stop();
  await rm(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
});

/**
 * A body makes it a POST, even an empty object. The status is not checked: a refused request
 * returns its JSON like any other, and callers have to look at what comes of it.
 */
async function phone<T>(where: string, body?: unknown): Promise<T> {
  const reply = await fetch(`${app.controlPlaneUrl}/phone/api/devices${where}`, {
    method: body ? "POST" : "GET",
    headers: { cookie, origin: app.controlPlaneUrl, "content-type": "application/json" },
    ...(body !== undefined && { body: JSON.stringify(body) }),
  });
  return (await reply.json()) as T;
}
/**
 * Polls until the value is truthy, then reads once more to return it, because the poll itself
 * yields no value. `read` must therefore bear being repeated.
 */
const until = <T>(read: () => Promise<T | undefined>): Promise<T> =>
  expect.poll(read).toBeTruthy().then(read) as Promise<T>;
/**
 * A toggle: the first test turns remote control on with it, the last one off.
 */
async function switchRemoteControl(): Promise<void> {
  await runCommand(app.page, "settings: general");
  await pressNamed(app.page, "Remote Control", "switch");
  await app.page.keyboard.press("Escape");
}

/**
 * Set by the first test and needed by the others, which cannot run alone.
 */
let device: { id: string };
const seen = () => phone<Seen>(`/${device.id}`);
const lines = async () => (await seen()).agents[0]?.lines ?? [];
const asking = () => until(async () => (await seen()).agents?.find(({ question_id }) => question_id));
/**
 * Passing the question's id along ties the text to that question. When it is undefined, JSON drops
 * it.
 */
const write = ({ id, question_id }: Seen["agents"][number], text: string) =>
  phone(`/${device.id}/commands`, { agent_id: id, kind: "follow_up", text, question_id });

it("takes one answer to a question that two phones show", async () => {
  const { page } = app;
  await switchRemoteControl();
  // The list is empty until the computer has reported itself, and `at(0)` then gives undefined,
  // which keeps the poll going.
  device = await until(async () => (await phone<{ id: string }[]>("")).at(0));
  await phone(`/${device.id}/pair`, {});
  await pressNamed(page, "Allow");
  await page.waitForSelector('[role="alertdialog"]', { hidden: true });

  await sayTo(page, 'ask "Tea or coffee?" with tea or coffee then say "Served"');
  await pressNamed(page, "Yes, trust folder");
  const agent = await asking();
  // Sent together, so either may win. That is why the states are sorted before they are compared.
  await Promise.all([write(agent, "mint"), write(agent, "mocha")]);
  const states = async () => (await seen()).commands.map(({ state }) => state).sort();
  await expect.poll(states).toEqual(["done", "failed"]);
  await until(async () =>
    (await lines()).find(({ kind, text }) => kind === "agent" && text.includes("Served")),
  );
  // A second line of this kind would show that the losing answer had got through as well.
  expect((await lines()).filter(({ kind }) => kind === "you")).toHaveLength(1);
});

it("still asks what an agent wanted to know when Tarnwick ended", async () => {
  await sayTo(app.page, 'ask "Left or right?"');
  // The question must be open before the stop, or there would be nothing to ask again.
  await asking();
  await app.stop();
  await start();
  const cutOff = async () => (await lines()).find(({ kind }) => kind === "error");
  await until(cutOff);
  // The question is read anew after the restart instead of being kept from before it, so the
  // answer carries the id that is valid now.
  await write(await asking(), "left");
  await until(async () => (await lines()).find(({ text }) => text === "Left or right? left"));
});

it("leaves phones nothing when remote control ends", async () => {
  await switchRemoteControl();
  // The device still replies, but its list of agents is empty.
  await expect.poll(async () => (await seen()).agents).toEqual([]);
});
