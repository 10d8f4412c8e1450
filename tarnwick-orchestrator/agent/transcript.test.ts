/*
 * Checks that a long conversation is shortened without losing a step.
 */
import { expect, test } from "vitest";
import type { Message } from "../model/conversation.ts";
import { transcript } from "./transcript.ts";

test("in little room each step is still told, and the last one whole", () => {
  const steps = Array.from({ length: 40 }, (_, index): Message[] => [
    {
      role: "assistant",
      content: null,
      tool_calls: [
        {
          id: `${index}`,
          type: "function",
          function: { name: "shell", arguments: `{"command":"step ${index};"}` },
        },
      ],
    },
    { role: "tool", tool_call_id: `${index}`, content: `${"a line\n".repeat(200)}end of ${index};` },
  ]).flat();
  // The latest steps get 4800 of the 8000 characters; at 1454 a step, three stay whole.
  const text = transcript(steps, 8000);
  expect(text.length).toBeLessThan(8300);
  // Messages 78 and 79 both belong to step 39. The semicolon keeps "step 3" from matching there.
  expect(steps.filter((_, index) => !text.includes(`step ${index >> 1};`))).toEqual([]);
  expect(text).toContain(`[result] ${"a line\n".repeat(200)}end of 39;`);
  expect(transcript(steps).length).toBeGreaterThan(40 * 1400);
});
