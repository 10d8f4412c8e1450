// @vitest-environment jsdom
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, it, vi } from "vitest";
import type { SpacesChannel } from "./client.ts";
import { SpacesSidebar } from "./SpacesSidebar.tsx";
import type { Spaces } from "./state/spaces.ts";
import type { SpacesState } from "./state/spacesState.ts";

// The real component would query the cloud for imports, which this test has no use for. Vitest
// hoists the call above the imports, so the sidebar gets the replacement.
vi.mock("./forms/SlackImport.tsx", () => ({ SlackImport: () => null }));

it.each([0, 2])("keeps a company's channels folded for somebody who has joined %i", (joined) => {
  // The first channels are the joined ones: with 2, channel 0 and channel 1 have member set and
  // the other 48 don't.
  const channels = Array.from(
    { length: 50 },
    (_, n): SpacesChannel => ({
      id: `c${n}`,
      name: `channel ${n}`,
      kind: "public",
      topic: "",
      member: n < joined,
      unread: 0,
      people: [],
    }),
  );
  // The cast allows a state with just the fields this test needs.
  const state = { channels, conversation: null, online: new Set() } as unknown as SpacesState;
  const nothing = () => {};
  render(
    <SpacesSidebar
      spaces={{} as Spaces}
      state={state}
      panes={[]}
      pane={null}
      onOpenPane={nothing}
      onOpenForm={nothing}
      onOpened={nothing}
    />,
  );
  // The digit in the pattern keeps other texts about channels out of the count. After unfolding,
  // exactly 50 also means that joined channels aren't listed twice.
  expect(screen.queryAllByText(/^channel \d/)).toHaveLength(joined);
  fireEvent.click(screen.getByText("Browse channels"));
  expect(screen.queryAllByText(/^channel \d/)).toHaveLength(50);
});
