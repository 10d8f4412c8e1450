// @vitest-environment jsdom
import { render, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, it, vi } from "vitest";
import type { SpacesMessage } from "../client.ts";
import { changeDraft, sendDraft } from "../state/drafts.ts";
import type { Spaces } from "../state/spaces.ts";
import type { Feed } from "../state/spacesState.ts";
import { MessageList } from "./MessageList.tsx";

/**
 * Fields left out here, such as deleted and pinned, read as undefined and so count as false in the
 * row.
 */
const message = {
  id: 7,
  body: "The branch is cut.",
  author: "Ada",
  author_user_id: "ada",
  created_at: "2026-12-29T12:00:00Z",
  reactions: [],
  files: [],
} as unknown as SpacesMessage;
/**
 * Loaded but not whole, so older messages are wanted as soon as a row near the start is drawn.
 */
const feed = { key: "general", messages: [message], isLoaded: true, isWhole: false } as unknown as Feed;

function open() {
  // This promise never settles, so the list stays in its loading state and can't ask a second
  // time.
  const loadOlder = vi.fn(() => new Promise<void>(() => {}));
  const spaces = { me: () => "bob", loadOlder } as unknown as Spaces;
  render(<MessageList spaces={spaces} feed={feed} canPin={false} />);
  return loadOlder;
}

// Puts the real clientHeight back, so the 600 pixels don't leak into the next test.
afterEach(() => vi.restoreAllMocks());

it("fetches older messages near the first one, but none while another page covers the list", async () => {
  // jsdom does no layout, so the scroller has no height and no row is drawn, just as when another
  // page covers it.
  expect(open()).not.toHaveBeenCalled();
  vi.spyOn(Element.prototype, "clientHeight", "get").mockReturnValue(600);
  const loadOlder = open();
  await waitFor(() => expect(loadOlder).toHaveBeenCalledOnce());
});

it("shows what was sent at once, until the message itself is there", async () => {
  const state = { get: () => ({ people: [{ id: "bob", name: "Bob", you: true }] }) };
  const spaces = { loadOlder: async () => {}, state } as unknown as Spaces;
  const list = (messages: readonly SpacesMessage[]) => (
    <MessageList spaces={spaces} feed={{ ...feed, messages }} canPin={false} />
  );
  const { rerender } = render(list([]));
  changeDraft(feed.key, { text: "I'll test it." });
  let sentAs = "";
  // Holding the answer open keeps the message in the "Sending…" state until the test resolves it.
  const answer = Promise.withResolvers<void>();
  const sending = sendDraft(feed.key, (_text, _files, id) => {
    sentAs = id;
    return answer.promise;
  });
  expect((await screen.findByRole("article", { name: "Bob" })).textContent).toBe("BobSending…I'll test it.");
  // It came to the others and back before the answer to it.
  rerender(list([{ ...message, draft_id: sentAs }]));
  // The matching draft_id alone hides the copy here, as the answer is still pending.
  expect(screen.queryByText("Sending…")).toBeNull();
  answer.resolve();
  // Lets the send finish before the test ends, since the drafts store outlives the rendered list.
  await sending;
});
