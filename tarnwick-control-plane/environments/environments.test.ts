import { afterAll, beforeAll, expect, test } from "vitest";
import type { CloudEnvironment } from "../../src/lib/cloudRuns/records.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../testing/testControlPlane.ts";
import { environmentForRun } from "./forRun.ts";
import { hideSecrets } from "./secrets.ts";

let cloud: TestControlPlane;
let ada: TestAccount;
let bob: TestAccount;
let eve: TestAccount;
beforeAll(async () => {
  cloud = await startTestControlPlane();
  ada = await cloud.signUp("Ada");
  bob = await cloud.signUp("Bob", ada);
  eve = await cloud.signUp("Eve");
});
afterAll(() => cloud.close());

const spec = (command: string) => ({
  repos: [{ url: "https://example.com/ada/totals.git", branch: "", path: "" }],
  setup_commands: [command],
  env: { MODE: "test" },
  egress_allowlist: ["registry.example.com"],
  /** Of a newer application. */
  color: "green",
});
const create = (name: string, who = ada) =>
  who.json<CloudEnvironment>("/v1/environments", { name, spec: spec("make one") });
const find = async (id: string) =>
  (await ada.json<CloudEnvironment[]>("/v1/environments")).find((environment) => environment.id === id);

test("each change is a version, and an earlier one can be had back", async () => {
  const { id, version } = await create("Versions");
  expect(version).toBe(1);
  await bob.json(`/v1/environments/${id}`, { spec: spec("make two"), note: "Faster" }, "PATCH");
  expect(await find(id)).toMatchObject({ version: 2, spec: spec("make two") });
  await ada.json(`/v1/environments/${id}/rollback/1`, undefined, "POST");
  expect(await find(id)).toMatchObject({ version: 1, spec: spec("make one") });
  await ada.json(`/v1/environments/${id}`, { spec: spec("make three") }, "PATCH");
  expect(await ada.json(`/v1/environments/${id}/versions`)).toEqual([
    { version: 3, note: "" },
    { version: 2, note: "Faster" },
    { version: 1, note: "" },
  ]);
  const activity = await ada.json<{ action: string; actor: string }[]>(`/v1/environments/${id}/audit`);
  expect(activity.map(({ action, actor }) => `${actor} ${action}`)).toEqual([
    "Ada saved version 3",
    "Ada rolled back to version 1",
    "Bob saved version 2",
    "Ada created",
  ]);
});

test("a run gets the values of credentials, and nobody else does", async () => {
  const { id } = await create("Secrets");
  const value = "npm_0123456789abcdefghij";
  await ada.json(`/v1/environments/${id}/secrets`, { name: "NPM_TOKEN", value: "older" }, "PUT");
  await ada.json(`/v1/environments/${id}/secrets`, { name: "NPM_TOKEN", value, build_only: true }, "PUT");
  await ada.json(`/v1/environments/${id}/secrets`, { name: "PIN", value: "1234" }, "PUT");
  expect((await find(id))?.secrets).toEqual([
    { name: "NPM_TOKEN", hint: "ghij", build_only: true },
    { name: "PIN", build_only: false },
  ]);
  expect(environmentForRun(cloud.services, bob.account, id)).toMatchObject({
    version: 1,
    secrets: [
      { name: "NPM_TOKEN", value, buildOnly: true },
      { name: "PIN", value: "1234", buildOnly: false },
    ],
  });
  expect(() => environmentForRun(cloud.services, eve.account, id)).toThrow("doesn't exist");
  const stored = cloud.services.db.all("SELECT * FROM environment_secrets");
  expect(JSON.stringify(stored)).not.toContain("npm_0123");
  expect((await ada.request(`/v1/environments/${id}/secrets`, { name: "a b", value }, "PUT")).status).toBe(
    422,
  );
});

test("one environment is the default, until it is archived", async () => {
  const [first, second] = [await create("First", eve), await create("Second", eve)];
  const chosen = () => environmentForRun(cloud.services, eve.account, null)?.name;
  expect(chosen()).toBeUndefined();
  for (const { id } of [first, second])
    await eve.json(`/v1/environments/${id}`, { is_default: true }, "PATCH");
  expect(chosen()).toBe("Second");
  await eve.json(`/v1/environments/${second.id}`, undefined, "DELETE");
  expect(chosen()).toBeUndefined();
  expect(() => environmentForRun(cloud.services, eve.account, second.id)).toThrow("is archived");
});

test.each([
  [{ url: "--upload-pack=touch /tmp/x" }, "An address can't begin with a hyphen."],
  [{ url: "https://example.com/a.git", branch: "-f" }, "A branch can't begin with a hyphen."],
  [{ url: "https://example.com/a.git", path: "../other-run" }, "Give a folder inside the workspace."],
  [{ url: "https://example.com/a.git", path: "/etc" }, "Give a folder inside the workspace."],
])("%j isn't taken", async (repository, reason) => {
  const reply = await ada.request("/v1/environments", { name: "Bad", spec: { repos: [repository] } });
  expect([reply.status, await reply.text()]).toEqual([422, expect.stringContaining(reason)]);
});

test("what programs print is shown without the secrets", () => {
  const secrets = [
    { value: "s3cret-value" },
    { value: "first line of a key\nsecond line of a key" },
    { value: "1" },
  ];
  const text = `1 s3cret-value ${Buffer.from("s3cret-value").toString("base64")}\nfirst line of a key`;
  expect(hideSecrets(text, secrets)).toBe("1 •••• ••••\n••••");
});
