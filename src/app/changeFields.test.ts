/*
 * Runs changeFields against a pretend store that refuses a change based on an outdated amount, and
 * counts how often the user is asked.
 */
import { expect, test, vi } from "vitest";
import { CloudError } from "../services/controlPlane/client.ts";
import { changeFields } from "./changeFields.ts";

const confirmAction = vi.hoisted(() => vi.fn(async () => false));
vi.mock(import("./notices/notices.ts"), async (load) => ({ ...(await load()), confirmAction }));

test("only somebody else's change is asked about, and quick ones arrive in their order", async () => {
  let stored = 0;
  const change = (amount: number, read: number, ms = 0) =>
    changeFields("deal", { amount }, { amount: read }, async (read) => {
      await new Promise((resolve) => setTimeout(resolve, ms));
      const now = { amount: stored };
      if (read.amount !== stored) throw new CloudError("", 409, { detail: "", now, yours: now });
      stored = amount;
    });
  // The page shows 0 until it has loaded the deal again.
  await Promise.all([change(5, 0, 20), change(7, 0), change(0, 0)]);
  // The slow 5 goes first. 7 and 0 still say they read 0 and are refused, but what they meet is
  // this window's own 5, then 7, so they go again unasked.
  expect([stored, confirmAction.mock.calls.length]).toEqual([0, 0]);
  stored = 9;
  // 9 isn't what this window made last, so the question comes, and the mocked answer, false, keeps
  // it.
  await change(6, 0);
  expect([stored, confirmAction.mock.calls.length]).toEqual([9, 1]);
});
