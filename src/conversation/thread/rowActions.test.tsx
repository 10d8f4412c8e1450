// @vitest-environment jsdom
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, it, vi } from "vitest";
import { testProject } from "../../agents/testing/testProject.ts";
import type { AgentSession } from "../../agents/types.ts";
import { toasts } from "../../app/notices/notices.ts";
import { trustRoot } from "../../services/workspace/folderTrust.ts";
import { QuestionCard } from "../cards/QuestionCard.tsx";
import { ThreadActionsContext } from "../state/threadActions.ts";
import type { AgentThreadProps } from "../state/types.ts";
import { FileChangeRow } from "../steps/FileChangeRow.tsx";
import { useRowActions } from "./useRowActions.ts";

/**
 * With -v, grep succeeds if some line lacks the word. One line of input that contains "secret"
 * therefore makes the command exit with 2, which refuses the prompt, while "fine" gets through.
 */
const project = testProject({
  ".tarnwick/hooks.json": '{"hooks":{"beforeSubmitPrompt":[{"command":"grep -qv secret || exit 2"}]}}',
});

function Rows(props: AgentThreadProps) {
  const prompts = [{ question: "Name?", options: [] }];
  return (
    <ThreadActionsContext value={useRowActions(props)}>
      <FileChangeRow verb="Edited" path="a.txt" />
      <QuestionCard card={{ kind: "question", id: "q", prompts, answered: false }} />
    </ThreadActionsContext>
  );
}

it("guards see what is written below a change and on a question, and what they refuse stays", async () => {
  trustRoot(project.root);
  const session = { id: "a", sessionId: "s", workspaceRoot: project.root } as AgentSession;
  const [onFollowUpWhenFree, onAnswerQuestion] = [vi.fn(), vi.fn()];
  render(<Rows {...{ session, onFollowUpWhenFree, onAnswerQuestion }} />);
  // Only the feedback field has to be opened first; the one for a custom answer is there from the
  // start.
  await userEvent.click(screen.getByRole("button", { name: "Add feedback" }));
  for (const [label, sent] of [
    ["Feedback on a.txt", onFollowUpWhenFree],
    ["Custom answer", onAnswerQuestion],
  ] as const) {
    const field = screen.getByRole<HTMLInputElement>("textbox", { name: label });
    // Toasts outlive a round of the loop, so they are cleared for the count of 1 below to mean
    // this refusal.
    for (const { id } of toasts.get()) toasts.remove(id);
    await userEvent.type(field, "a secret{Enter}");
    // The refusal comes later than the key. Without waiting for its toast, the empty list of calls
    // would prove nothing.
    await expect.poll(() => toasts.get().length).toBe(1);
    expect([field.value, sent.mock.calls]).toEqual(["a secret", []]);
    // The refused text is still in the field, and "fine" would be added to it.
    await userEvent.clear(field);
    await userEvent.type(field, "fine{Enter}");
    await expect.poll(() => JSON.stringify(sent.mock.calls)).toContain("fine");
  }
});

it("what is half written below a change is there again, and leaves the keys where they are", async () => {
  const props = { session: { id: "a" } as AgentSession, onFollowUpWhenFree: vi.fn() };
  const first = render(<Rows {...props} />);
  await userEvent.click(screen.getByRole("button", { name: "Add feedback" }));
  // Types into whatever has the focus, so this also needs the click to have put it into the new
  // field.
  await userEvent.keyboard("half a wi");
  first.unmount();
  // Nobody clicks this time: the draft alone has to open the field, and it must have been kept
  // outside the unmounted tree.
  render(<Rows {...props} />);
  const field = screen.getByRole<HTMLInputElement>("textbox", { name: "Feedback on a.txt" });
  expect([field.value, document.activeElement === field]).toEqual(["half a wi", false]);
});
