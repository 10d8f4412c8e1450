/*
 * Plays both ends of the remote control against one test server: `exchange` is the computer, which
 * reports its agents and takes its orders home, and `phone` is a browser session with a cookie.
 * One device goes through pairing, a command and its result, a command that gets too old and one
 * whose sender signed out. Each part builds on the state the one before it left, so they can't be
 * reordered.
 */
import { expect, test, vi } from "vitest";
import { startTeam } from "../testing/team.ts";
import type { TestAccount } from "../testing/testControlPlane.ts";
import { connectComputer } from "../testing/visitor.ts";

const { cloud, ada } = await startTeam("Ada");
const eve = await cloud.signUp("Eve");

/**
 * The body picks the method: without one it is a GET, while an empty object still makes a POST, as
 * pairing needs.
 */
const phone = (who: TestAccount, path: string, body?: object) =>
  fetch(`${cloud.url}/phone/api/devices${path}`, {
    method: body ? "POST" : "GET",
    headers: { cookie: who.cookie, "content-type": "application/json", origin: cloud.url },
    body: body ? JSON.stringify(body) : null,
  });

test("a phone sees and steers a computer only after its user let it in", async () => {
  // "ab" 24 times gives the 48 hex digits that `newDevice` demands.
  const computer = { device_key: "ab".repeat(24), name: "Ada's Mac", platform: "mac", app_version: "2.69.0" };
  const { id } = await ada.json<{ id: string }>("/v1/remote/devices", computer);
  expect(await ada.json("/v1/remote/devices", computer), "the same key is the same computer").toEqual({ id });
  expect((await eve.request(`/v1/remote/devices/${id}/snapshot`, { agents: [] }, "PUT")).status).toBe(404);

  const lines = [{ kind: "you", text: "fix it" }];
  const agent = {
    id: "a1",
    title: "Fix",
    status: "running",
    workspace: "app",
    updated_at: "2026-01-01T00:00:00Z",
    lines,
    question_id: "q1",
  };
  type Orders = { pairings: { id: string; code: string; client_name: string }[]; commands: { id: string }[] };
  // Every call takes the queued commands and marks them delivered, so a call whose result is
  // dropped loses them. Pending pairings, in contrast, come again until they are decided or ten
  // minutes old.
  const exchange = () => ada.json<Orders>(`/v1/remote/devices/${id}/snapshot`, { agents: [agent] }, "PUT");
  expect(await exchange()).toEqual({ pairings: [], commands: [] });

  expect((await phone(ada, `/${id}`)).status).toBe(403);
  const { code } = (await (await phone(ada, `/${id}/pair`, {})).json()) as { code: string };
  const { pairings } = await exchange();
  expect(pairings).toMatchObject([{ code }]);

  const second = await connectComputer(cloud.url, ada.cookie);
  const bySecond = await fetch(`${cloud.url}/v1/remote/devices/${id}/pairings/${pairings[0]?.id}/decide`, {
    method: "POST",
    headers: { authorization: `Bearer ${second.api_token}`, "content-type": "application/json" },
    body: JSON.stringify({ approve: true }),
  });
  expect(bySecond.status, "another sign-in of the same account doesn't speak for the computer").toBe(404);

  await ada.json(`/v1/remote/devices/${id}/pairings/${pairings[0]?.id}/decide`, { approve: true });
  expect(await (await phone(ada, `/${id}`)).json()).toMatchObject({ agents: [agent] });
  // 404 and not 403: whose computer it is gets checked before the pairing.
  expect((await phone(eve, `/${id}`)).status).toBe(404);

  await phone(ada, `/${id}/commands`, {
    kind: "follow_up",
    agent_id: "a1",
    text: "and test it",
    question_id: "q1",
  });
  const { commands } = await exchange();
  expect(commands).toMatchObject([
    { agent_id: "a1", kind: "follow_up", text: "and test it", question_id: "q1" },
  ]);
  expect((await exchange()).commands, "a command is handed out once").toEqual([]);
  const report = (ok: boolean, error: string) =>
    ada.json(`/v1/remote/devices/${id}/commands/${commands[0]?.id}/result`, { ok, error });
  await report(true, "");
  // By now the command is "done", and a report changes only a "delivered" one.
  await report(false, "could not report");
  expect(await (await phone(ada, `/${id}`)).json()).toMatchObject({
    commands: [{ state: "done", error: "" }],
  });

  await phone(ada, `/${id}/commands`, { kind: "follow_up", agent_id: "a1", text: "ship it" });
  // Only Date is faked, so real timers and requests go on. Eleven minutes is just past the ten
  // that a command may wait.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 11 * 60_000 });
  // Reading is what gives up old commands: "ship it" turns from queued to failed. The first
  // command, done and also older than ten minutes, is deleted, which leaves a single error.
  const late = (await (await phone(ada, `/${id}`)).json()) as { commands: { error: string }[] };
  expect(late.commands.map(({ error }) => error)).toEqual([expect.stringMatching(/reached.*“ship it”/)]);
  expect((await exchange()).commands, "too late to be wanted").toEqual([]);
  vi.useRealTimers();

  // Sent with the clock set back, so its age can't be why it is missing below. `exchange` drops
  // queued commands whose session has no token any more.
  await phone(ada, `/${id}/commands`, { kind: "follow_up", agent_id: "a1", text: "delete everything" });
  await ada.page("/auth/sign-out", {});
  expect((await exchange()).commands, "the phone was signed out before the computer asked").toEqual([]);
});
