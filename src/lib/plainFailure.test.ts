/*
 * Pins how an error's message is reworded for the user: the call's name and status go, while a
 * readable reason and any words before the call stay.
 */
import { expect, it } from "vitest";
import { plainFailure } from "./plainFailure.ts";

/**
 * Replaces the ENOSPC part up to the end of the message; what precedes it, such as "a.txt: ",
 * stays.
 */
const FULL = "The disk is full. Make room on it, then try again.";

// The last row guards against overmatching: "failed: 3 files" has a number but no three-digit
// status, so it stays whole.
it.each([
  [
    "resolveCard failed: 409 The agent no longer waits for this answer.",
    "The agent no longer waits for this answer.",
  ],
  ["Your answer didn't arrive: resolveCard failed: 409 Too late.", "Your answer didn't arrive: Too late."],
  ['list repositories failed: 422 {"detail":"Give it a name."}', "Give it a name."],
  ["readFile failed: 404", "It isn't there any more."],
  ["getSession failed: 502 <html>Bad gateway</html>", "Something went wrong. Try again in a moment."],
  ["createSession failed: 500 ENOSPC: no space left on device, write", FULL],
  ["writeFile failed: 500 a.txt: ENOSPC: no space left on device, write", `a.txt: ${FULL}`],
  ["Nothing was undone. ENOSPC: no space left on device", `Nothing was undone. ${FULL}`],
  ["The push failed: 3 files were rejected", "The push failed: 3 files were rejected"],
])("%s says %s", (text, plain) => expect(plainFailure(new Error(text))).toBe(plain));
