// @vitest-environment jsdom
import { render } from "@testing-library/react";
import { expect, it } from "vitest";
import { DockColumn } from "./DockColumn.tsx";
import { addDockTab } from "./dockTabs.ts";

const Tool = ({ shown }: { shown: boolean }) => <p>{shown ? "shown" : "hidden"}</p>;

it("tells a tool that it is hidden when the view beside the dock is", () => {
  // jsdom has no scrollIntoView, which the active tab's button calls in an effect.
  Element.prototype.scrollIntoView ??= () => {};
  const column = (shown: boolean) => <DockColumn shown={shown} onRequest={() => {}} sourceControl={Tool} />;
  // Without a tab the column renders null, and there would be no paragraph to read.
  addDockTab("scm");
  const { container, rerender } = render(column(true));
  const text = () => container.querySelector("p")?.textContent;
  expect(text()).toBe("shown");
  // The dock stays open with the tab active; only the prop changes.
  rerender(column(false));
  expect(text()).toBe("hidden");
  rerender(column(true));
  expect(text()).toBe("shown");
});
