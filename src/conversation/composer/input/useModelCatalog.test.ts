// @vitest-environment jsdom
import { renderHook } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { CloudModelCatalog } from "../../../lib/models/records.ts";
import { fetchModels } from "../../../services/controlPlane/models.ts";
import { isPracticeCatalog } from "../../../services/models/index.ts";
import { useModelCatalog } from "./useModelCatalog.ts";

// Vitest hoists this above the imports, so the hook gets the mocked `fetchModels` too.
vi.mock("../../../services/controlPlane/models.ts", () => ({ fetchModels: vi.fn() }));
afterEach(() => vi.useRealTimers());

test("looks again until a model is connected, and then rests", async () => {
  vi.useFakeTimers();
  const answer = (is_practice: boolean) =>
    ({ models: [{ id: "auto", label: "Auto", group: "VARO" }], is_practice }) as CloudModelCatalog;
  // Practice first, then a failed read, then a connected model for every later call.
  vi.mocked(fetchModels)
    .mockResolvedValueOnce(answer(true))
    .mockResolvedValueOnce(null)
    .mockResolvedValue(answer(false));
  renderHook(() => useModelCatalog());
  // Covers the looks at 0 and 15 seconds. The second answers null, which must leave the practice
  // catalog in place.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(isPracticeCatalog()).toBe(true);
  // The look at 30 seconds finds the model. The remaining time would have room for more, so three
  // calls show that it stopped.
  await vi.advanceTimersByTimeAsync(120_000);
  expect(isPracticeCatalog()).toBe(false);
  expect(fetchModels).toHaveBeenCalledTimes(3);
});
