// @vitest-environment jsdom
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { useState } from "react";
import { expect, test, vi } from "vitest";
import { session } from "../testing/sessions.ts";
import { SessionList } from "./SessionList.tsx";

/**
 * Holds the archived flag itself, so a click on the row's button comes back as a changed prop;
 * with a fixed prop the row would stay where it is.
 */
function List() {
  const [archived, setArchived] = useState(false);
  const ignore = () => {};
  return (
    <SessionList
      agents={[session({ id: "lamp", title: "Light the lamp", archived })]}
      selected={null}
      homeActive
      onSelect={ignore}
      onRename={ignore}
      onSetPinned={ignore}
      onSetDone={ignore}
      onSetArchived={(_id, on) => setArchived(on)}
      onFork={ignore}
      onRemove={ignore}
    />
  );
}

test("what is told of a row goes with the row that is archived", async () => {
  render(<List />);
  const user = userEvent.setup();
  const archive = screen.getByRole("button", { name: "Archive session" });
  await user.hover(archive);
  // A function, because the document has to be searched anew after each step.
  const card = () => document.querySelector(".sl-card");
  await vi.waitFor(() => expect(card()).not.toBeNull());
  await user.click(archive);
  expect(archive.isConnected).toBe(false);
  // The test never moves the pointer away, so the card has to vanish without the pointer leaving
  // it.
  expect(card()).toBeNull();
});
