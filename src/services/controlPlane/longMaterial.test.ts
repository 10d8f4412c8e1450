/** Questions about much, to a local model that sees little and cuts the rest without a word. */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type ControlPlane, startControlPlane } from "../../../tarnwick-control-plane/server.ts";
import { makeSettings } from "../../../tarnwick-control-plane/settings.ts";
import { startModelServer, streamText } from "../../../tarnwick-control-plane/testing/modelServer.ts";
import { signInTo } from "../testing/signInTo.ts";
import { chatAbout, streamChat } from "./chat.ts";

/**
 * One model server and one control plane serve all the tests here, so the list of requests grows
 * from test to test.
 */
let model: Awaited<ReturnType<typeof startModelServer>>;
let cloud: ControlPlane;
beforeAll(async () => {
  // Whatever is asked, the reply is "fix: the cart". The last argument reports a context length of
  // 4096 for "small", the limit that the tests run into.
  model = await startModelServer(
    (_, reply) => streamText(reply, "fix: the cart"),
    [{ id: "small", owned_by: "library" }],
    () => [{ name: "small", context_length: 4096 }],
  );
  // Needs the address of the model server, so that one has to run first.
  cloud = await startControlPlane(makeSettings({ models: { url: model.url } }));
  await signInTo(cloud);
});
afterAll(() => Promise.all([cloud.close(), model.close()]));

/**
 * Each line has 67 characters, so 400 of them make 26,800: more than the 18,000 that the tests ask
 * for at first.
 */
const diff = "+  const total = items.reduce((sum, { price }) => sum + price, 0);\n".repeat(400);
/**
 * Builds the messages anew for the length it is given, so a smaller `most` shortens the diff and
 * leaves the instructions whole.
 */
const about = (most: number) => [
  { role: "system" as const, content: "Write a commit message." },
  { role: "user" as const, content: diff.slice(0, most) },
];

test("the model gets as much of a diff as it can see, and its instructions", async () => {
  expect(await chatAbout(18_000, about)).toBe("fix: the cart");
  const [system, user] = model.requests.at(-1)?.body.messages ?? [];
  expect(system?.content).toBe("Write a commit message.");
  // Half of the 18,000 first allowed; the last request is the one that counts.
  expect(user?.content).toHaveLength(9000);
});

test("what can't be said in less fails with the reason", async () => {
  // Ignores the length it is given, so asking for less changes nothing and the call has to fail.
  const whole = () => about(diff.length);
  await expect(chatAbout(18_000, whole)).rejects.toThrow(/small sees only 4,096 tokens at once/);
});

test("rules and open files give way to a question about them", async () => {
  const context = [`// rules\n${diff.slice(0, 8000)}`, `// active cart.ts\n${diff.slice(0, 12_000)}`];
  const asked = [{ role: "user" as const, content: "What does this do?" }];
  let answer = "";
  for await (const piece of streamChat(asked, context)) answer += piece;
  expect(answer).toBe("fix: the cart");
  const [system, user] = model.requests.at(-1)?.body.messages ?? [];
  // The `s` flag lets `.*` run across line breaks. Both headings must survive in their order, each
  // followed by a note of what was cut.
  expect(system?.content).toMatch(/\/\/ rules.*left out.*\/\/ active cart\.ts.*left out/s);
  expect(user?.content).toBe("What does this do?");
});
