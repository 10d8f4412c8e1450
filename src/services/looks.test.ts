/*
 * Checks that looks which never end don't hold up the others for good: two take both shared places
 * and a third queues, yet a later view must still show its last state, 50, once their patience has
 * run out.
 */
import { expect, test, vi } from "vitest";
import { createLooks } from "./looks.ts";

test("looks that hang keep no other view from its last change", async () => {
  const hanging = [1, 2, 3].map(() => createLooks(() => new Promise(() => {}), 0));
  for (const looks of hanging) looks.soon();
  let state = 0;
  let seen = 0;
  const looks = createLooks(async () => {
    const found = state;
    await new Promise((resolve) => setTimeout(resolve, 10));
    seen = found;
  }, 0);
  for (; state < 50; state++) {
    looks.soon();
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
  looks.soon();
  await vi.waitFor(() => expect(seen).toBe(50), 10_000);
});
