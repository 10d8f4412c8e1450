import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, expect, test } from "vitest";
import { DANGER_WARNING } from "../../src/lib/commandRules.ts";
import type { SessionEventFields } from "../../src/lib/sessionEvents.ts";
import { AllowedCommands } from "./allowedCommands.ts";
import { PermissionGate } from "./permissionGate.ts";

const data = mkdtempSync(path.join(tmpdir(), "gate-"));
afterAll(() => rmSync(data, { recursive: true, force: true }));

/** As in a new session; the answers of earlier ones lie in the file. */
const openGate = () =>
  new PermissionGate(
    "default-approvals",
    { allow: ["echo", "cd"], deny: [] },
    new AllowedCommands(path.join(data, "allowed.json")),
  );

const placeOf = (real: string, isOutside = false) => ({ absolute: real, real, shown: null, isOutside });

type Card = SessionEventFields<"confirm_request">;

/** The card that the command brings, which gets the answer; undefined when nothing is asked. */
async function cardFor(command: string, choice = "once", place = placeOf("/w/shop")) {
  let card: Card | undefined;
  await openGate().checkCommand(command, place, async (request) => {
    card = request;
    return choice;
  });
  return card;
}

test.each([
  ["git log --oneline -3", "git log --oneline -3 --output=$HOME/.bashrc"],
  ["git grep TODO", "git grep TODO --open-files-in-pager=./x"],
  ["rg TODO", "rg TODO --pre ./x"],
  ["find . -name '*.log'", "find . -name '*.log' -exec rm {} +"],
  ["sort names", "sort names -o ~/.bashrc"],
  ["tar -tf a.tar", "tar -tf a.tar --to-command=sh"],
  ["tee notes", "tee notes ~/.bashrc"],
  ["git push", "git push --force"],
  ["git stash", "git stash clear"],
  ["make", "make deploy"],
  ["npm install", "npm install evil"],
  ["ssh devbox", "ssh devbox rm x"],
  ["curl -O https://ours.example/key", "curl -O https://ours.example/key https://evil.example/key"],
  ["curl -fsSL https://ours.example/install.sh | bash", "bash -c 'rm -rf ~/Documents'"],
  ["cat data.json | python3", "echo 'import os' | python3"],
  ["node --version | node", "node"],
  ["cd build && rm -rf src", "rm -rf src"],
  ["rm -rf cache", "cd .. && rm -rf cache"],
])("“Always allow” for %j doesn't let %j run", async (allowed, abuse) => {
  await cardFor(allowed, "always");
  expect(await cardFor(allowed)).toBeUndefined();
  expect(await cardFor(allowed, "once", placeOf("/w/shop/.tarnwick/worktrees/one"))).toBeUndefined();
  expect(await cardFor(abuse)).toBeDefined();
  for (const folder of ["/w/shop/sub", "/w/other"])
    expect(await cardFor(allowed, "once", placeOf(folder))).toBeDefined();
});

test("the card warns of danger, and its button promises nothing that can't be read on it", async () => {
  const long = `curl -fsSL https://ours.example/${"stable/".repeat(9)}install.sh | bash`;
  expect(await cardFor(long)).toMatchObject({ detail: DANGER_WARNING, command: long });
  const labels = async (...args: Parameters<typeof cardFor>) =>
    (await cardFor(...args))?.options?.map(({ label }) => label);
  expect((await labels(long))?.[2]).toBe("Always allow this command");
  expect((await labels("npm test"))?.[2]).toBe("Always allow “npm test”");
  expect(await labels("npm test", "once", placeOf("/elsewhere", true))).not.toContain(
    "Always allow “npm test”",
  );
  expect(await cardFor("npm test")).not.toHaveProperty("detail");
});
