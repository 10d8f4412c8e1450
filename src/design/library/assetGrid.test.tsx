// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { act, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type { DesignAsset } from "../../lib/design/records.ts";
import { AssetGrid } from "./AssetGrid.tsx";

// The grid gets 3000 assets but must draw only 200 buttons at first, then 200 more for each
// reported intersection that the test plays.
test("of thousands of pictures, those come that are scrolled to", () => {
  // Does nothing until the stubbed observer is constructed, which puts the callback it was given
  // here, so that the test can report scrolling itself.
  let see = (_: Partial<IntersectionObserverEntry>[]) => {};
  vi.stubGlobal(
    "IntersectionObserver",
    class {
      constructor(tell: typeof see) {
        see = tell;
      }
      observe() {}
      disconnect() {}
    },
  );
  const assets = Array.from(
    { length: 3000 },
    (_, n) => ({ id: `a${n}`, prompt: `Picture ${n}` }) as DesignAsset,
  );
  render(
    <QueryClientProvider client={new QueryClient()}>
      <AssetGrid assets={assets} onChoose={() => {}} />
    </QueryClientProvider>,
  );
  const drawn = () => document.querySelectorAll("button").length;
  expect(drawn()).toBe(200);
  // Without act, the buttons could be counted before React has drawn the new state.
  act(() => see([{ isIntersecting: true }]));
  expect(drawn()).toBe(400);
  // Throws if nothing has this label, so the line is a check in itself: index 399 is the last of
  // 400.
  screen.getByLabelText("Picture 399");
});
