/** Phones beside the computer: its agents' questions, and what is left for them when remote control ends. */
import { mkdir } from "node:fs/promises";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { openProject, runCommand, sayTo, signIn } from "./userSteps.ts";

interface Seen {
  agents: { id: string; lines: { kind: string; text: string }[]; question_id?: string }[];
  commands: { text: string; state: string }[];
}

let app: Tarnwick;
let cookie: string;
beforeAll(async () => {
  app = await startTarnwick({
    env: { TARNWICK_MODELS_URL: "practice" },
    prepare: async (home) => void (await mkdir(path.join(home, "project"))),
  });
  cookie = await signIn(app);
  await openProject(app.page, path.join(app.home, "project"));
});
afterAll(() => app?.stop());

async function phone<T>(where: string, body?: unknown): Promise<T> {
  const reply = await fetch(`${app.controlPlaneUrl}/phone/api/devices${where}`, {
    method: body ? "POST" : "GET",
    headers: { cookie, origin: app.controlPlaneUrl, "content-type": "application/json" },
    ...(body !== undefined && { body: JSON.stringify(body) }),
  });
  return (await reply.json()) as T;
}
const until = <T>(read: () => Promise<T | undefined>): Promise<T> =>
  expect.poll(read, { timeout: 40_000 }).toBeTruthy().then(read) as Promise<T>;
async function switchRemoteControl(): Promise<void> {
  await runCommand(app.page, "settings: general");
  await app.page.locator('aria/Remote Control[role="switch"]').click();
  await app.page.keyboard.press("Escape");
}

it("takes one answer to a question that two phones show, and leaves them nothing when it ends", async () => {
  const { page } = app;
  await switchRemoteControl();
  const device = await until(async () => (await phone<{ id: string }[]>("")).at(0));
  await phone(`/${device.id}/pair`, {});
  await page.locator('aria/Allow[role="button"]').setTimeout(20_000).click();
  await page.waitForSelector('[role="alertdialog"]', { hidden: true });

  await sayTo(page, 'ask "Tea or coffee?" with tea or coffee then say "Served"');
  await page.locator('aria/Yes, trust folder[role="button"]').click();
  const seen = () => phone<Seen>(`/${device.id}`);
  const asking = await until(async () => (await seen()).agents?.find(({ question_id }) => question_id));
  const write = (text: string) => {
    const { id: agent_id, question_id } = asking;
    return phone(`/${device.id}/commands`, { agent_id, kind: "follow_up", text, question_id });
  };
  await Promise.all([write("mint"), write("mocha")]);
  const states = async () => (await seen()).commands.map(({ state }) => state).sort();
  await expect.poll(states, { timeout: 20_000 }).toEqual(["done", "failed"]);
  const lines = async () => (await seen()).agents[0]?.lines ?? [];
  await until(async () =>
    (await lines()).find(({ kind, text }) => kind === "agent" && text.includes("Served")),
  );
  expect((await lines()).filter(({ kind }) => kind === "you")).toHaveLength(1);

  await switchRemoteControl();
  await expect.poll(async () => (await seen()).agents, { timeout: 20_000 }).toEqual([]);
});
