/*
 * Feeds raw channel messages through the peer functions, malformed ones included, and drives
 * pointer sharing on a fake clock, since the throttle reads Date.now.
 */
import { expect, test, vi } from "vitest";
import { createPointerSharing, NO_PEERS, peerColor, peopleAmong, updatePeers } from "./livePeers.ts";

test("peers come, move and go; a person with two windows is one person", () => {
  const messages = [
    { type: "join", conn: "1", user_id: "ann", name: "Ann" },
    { type: "join", conn: "2", user_id: "ann", name: "Ann B." },
    { type: "cursor", conn: "1", user_id: "ann", name: {}, x: 5, y: "6", selected: "n1" },
    { type: "cursor", conn: "3" },
    { type: "join", conn: "4", user_id: "ben", name: "Ben" },
    { type: "leave", conn: "4" },
  ];
  const peers = messages.reduce(updatePeers, NO_PEERS);
  expect(peers.get("1")).toMatchObject({ name: "Someone", x: 5, y: undefined, selected: "n1" });
  // Both windows have the user id "ann" and the later map entry wins; the cursor message updated
  // window 1 in place, so window 2 still comes last.
  expect(peopleAmong(peers).map(({ name }) => name)).toEqual(["Ann B."]);
  expect(updatePeers(peers, { type: "ops", conn: "1", user_id: "ann" })).toBe(peers);
  // One character gives its code as the hue: (0 * 31 + 97) % 360 = 97.
  expect(peerColor("a", 55)).toBe("hsl(97 75% 55%)");
});

test("the pointer is shared every 80 ms at most, the selection at once", () => {
  vi.useFakeTimers();
  const send = vi.fn();
  const share = createPointerSharing(send);
  for (let time = 0; time < 400; time += 10) {
    share({ x: time, y: 0, selected: null });
    vi.advanceTimersByTime(10);
  }
  // Calls come at 0 to 390 ms; those at 0, 80, 160, 240 and 320 get through, as a gap of exactly
  // 80 is enough.
  expect(send).toHaveBeenCalledTimes(5);
  share({ selected: "n1" });
  expect(send).toHaveBeenLastCalledWith({ type: "cursor", selected: "n1" });
  vi.useRealTimers();
});
