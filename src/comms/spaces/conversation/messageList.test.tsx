// @vitest-environment jsdom
import { render, waitFor } from "@testing-library/react";
import { afterEach, expect, it, vi } from "vitest";
import type { SpacesMessage } from "../client.ts";
import type { Spaces } from "../state/spaces.ts";
import type { Feed } from "../state/spacesState.ts";
import { MessageList } from "./MessageList.tsx";

const message = {
  id: 7,
  body: "The branch is cut.",
  author: "Ada",
  author_user_id: "ada",
  created_at: "2026-12-29T12:00:00Z",
  reactions: [],
  files: [],
} as unknown as SpacesMessage;
const feed = { key: "general", messages: [message], isLoaded: true, isWhole: false } as unknown as Feed;

function open() {
  const loadOlder = vi.fn(() => new Promise<void>(() => {}));
  const spaces = { me: () => "bob", loadOlder } as unknown as Spaces;
  render(<MessageList spaces={spaces} feed={feed} canPin={false} />);
  return loadOlder;
}

afterEach(() => vi.restoreAllMocks());

it("fetches older messages near the first one, but none while another page covers the list", async () => {
  expect(open()).not.toHaveBeenCalled();
  vi.spyOn(Element.prototype, "clientHeight", "get").mockReturnValue(600);
  const loadOlder = open();
  await waitFor(() => expect(loadOlder).toHaveBeenCalledOnce());
});
