// @vitest-environment jsdom
import { cleanup, render, waitFor } from "@testing-library/react";
import { useRef } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { addToChat } from "../../../services/addToChat.ts";
import { subscribeNewAgent } from "../../../services/buses.ts";
import { useAddedText } from "./useAddedText.ts";

afterEach(cleanup);

/**
 * Just a field with the hook. It reports an empty text as its present one, and `write` shows which
 * composer took what was added.
 */
function Composer({ root, write }: { root: string; write(text: string): void }) {
  const field = useRef<HTMLTextAreaElement>(null);
  useAddedText(field, () => "", write, root);
  return <textarea ref={field} />;
}

// Text without a folder goes to the composer that is there. "/w/shop" isn't its root, so the
// listener for new agents is called, and the composer it renders receives "Fix it ".
test("a text about a folder goes to no conversation about another one, but to a new agent", async () => {
  const [cloudRun, newAgent] = [vi.fn(), vi.fn()];
  render(<Composer root="example.com/ada/lamp" write={cloudRun} />);
  addToChat("@a.txt");
  expect(cloudRun).toHaveBeenCalledWith("@a.txt ");
  const stop = subscribeNewAgent(() => void render(<Composer root="/w/shop" write={newAgent} />));
  addToChat("Fix it", "/w/shop");
  await waitFor(() => expect(newAgent).toHaveBeenCalledWith("Fix it "));
  expect(cloudRun).toHaveBeenCalledTimes(1);
  stop();
});
