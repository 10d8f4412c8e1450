/*
 * Takes events whose credential straddles a length limit through the teller, and checks that no
 * first half of it is told.
 */
import { expect, test } from "vitest";
import { secretHider } from "../../tarnwick-orchestrator/secretForms.ts";
import { createStepTeller } from "./agentSteps.ts";

test("a credential isn't shown in part where a long text is cut", () => {
  const value = "kR7#only-for-programs";
  const told: unknown[] = [];
  const hide = secretHider([{ value }]);
  const tell = (step: string, payload = {}, content = "") => void told.push(step, payload, hide(content));
  const { take } = createStepTeller({ tell, hide });
  // 990 and 21 characters make 1011, over the 1000 of an error: cut before hiding, it would end in
  // "kR7#only-f".
  take({ type: "tool_result", ok: false, output: `${"x".repeat(990)}${value}` } as never);
  take({ type: "thinking", text: `${"x".repeat(19_990)}${value}${"x".repeat(99)}` } as never);
  // Thinking is gathered until a later event such as this one flushes it.
  take({ type: "status", label: "Waiting" } as never);
  expect(told).toContain("thinking");
  expect(JSON.stringify(told)).not.toContain("kR7");
});
