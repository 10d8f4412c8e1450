// @vitest-environment jsdom
import { act, renderHook } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { DesignAsset, StudioCatalog, StudioModel, StudioTool } from "../../lib/design/records.ts";
import { generateImages } from "../library/client.ts";
import { parseHexColors } from "../library/kitFields.ts";
import { estimateCost } from "./tools.ts";
import { useStudio } from "./useStudio.ts";

/**
 * Builds a catalog entry whose `images` pair is the fewest and the most pictures the tool takes.
 * `rest` is spread last, so it overrides the defaults; with `price` left at null, the estimate
 * falls to the model's price.
 */
const tool = (id: string, images: [number, number], rest: Partial<StudioTool> = {}): StudioTool => ({
  id,
  label: id,
  summary: "",
  group: "edit",
  images,
  needs_text: false,
  mask: false,
  price: null,
  ...rest,
});
/**
 * "compose" needs two pictures and takes three, "erase" needs exactly one and a mask, and "editor"
 * alone has `edits`, so it is the one image model left once a picture is held.
 */
const catalog: StudioCatalog = {
  tools: [
    tool("generate", [0, 2], { group: "create", needs_text: true }),
    tool("compose", [2, 3]),
    tool("erase", [1, 1], { mask: true }),
    tool("video", [1, 1], { group: "motion" }),
  ],
  image_models: [
    { id: "plain", label: "Plain", price: 0.04 },
    { id: "editor", label: "Editor", price: 0.1, edits: true },
  ],
  video_models: [{ id: "clip", label: "Clip", price_per_second: 0.05 }],
  music_models: [],
  models_3d: [],
  voices: [],
  style_presets: [],
  aspects: ["1:1", "16:9"],
};
/**
 * The cast stands in for a full asset: the hook itself reads nothing of an asset but its `id`.
 */
const picture = (id: string) => ({ id, parent_id: null }) as DesignAsset;
const [a, b, c] = [picture("a"), picture("b"), picture("c")];
/**
 * Every call mounts the hook anew, so its plain state starts from the defaults and only the
 * drafted text can carry over.
 */
const open = () => renderHook(() => useStudio(catalog)).result;

afterEach(() => vi.unstubAllGlobals());

test("the prompt is there again after a look at another page", () => {
  const { result, unmount } = renderHook(() => useStudio(catalog));
  act(() => result.current.setText("A fox in the garden"));
  unmount();
  expect(open().current.text).toBe("A fox in the garden");
});

test("inputs are cut to what the tool takes, and a result goes on into another tool", () => {
  const studio = open();
  act(() => studio.current.chooseTool("compose"));
  // Three is the most "compose" takes, so all stay; "erase" then takes one, and the cut keeps the
  // first, which is `a`.
  act(() => studio.current.addInputs([a, b, c]));
  expect(studio.current.isComplete).toBe(true);
  act(() => studio.current.chooseTool("erase"));
  expect(studio.current.inputs).toEqual([a]);
  expect(studio.current.isComplete).toBe(false);
  act(() => studio.current.setMask("data:image/png;base64,"));
  expect(studio.current.isComplete).toBe(true);
  // Choosing the same tool again still drops the mask and raises `sheet`, which is what the next
  // lines compare.
  const { sheet } = studio.current;
  act(() => studio.current.chooseTool("erase"));
  expect(studio.current.isComplete).toBe(false);
  expect(studio.current.sheet).not.toBe(sheet);
  // "video" takes one picture, so `[a, b]` is cut from the front to `[b]`; the first video model
  // costs 0.05 a second for the default 6 seconds.
  act(() => studio.current.goOnWith(b, "video"));
  expect(studio.current).toMatchObject({ inputs: [b], params: { duration: 6 }, estimate: 0.05 * 6 });
});

test("with a picture held, only models that take pictures are offered", () => {
  const studio = open();
  act(() => studio.current.setCount(3));
  // Three images of "plain", the first model offered, at 0.04 each.
  expect(studio.current.estimate).toBeCloseTo(0.12);
  act(() => studio.current.addInputs([a]));
  expect(studio.current.options?.models.map(({ id }) => id)).toEqual(["editor"]);
});

test("runs overlap; each adds what it made, and a failed one says why", async () => {
  // Holds the resolver of each request, so that the test decides which one is answered first.
  const replies: ((reply: Response) => void)[] = [];
  vi.stubGlobal("fetch", () => new Promise((resolve) => replies.push(resolve)));
  const studio = open();
  act(() => studio.current.setText("a fox"));
  // Both runs start from the same render; the count still reaches 2 because it is raised by an
  // updater function and not from the rendered value.
  act(() => {
    void studio.current.run();
    void studio.current.run();
  });
  expect(studio.current.pending).toBe(2);
  // The second request is answered first, which shows that a run doesn't wait for the one before
  // it.
  await act(async () => replies[1]?.(Response.json({ assets: [b] })));
  expect(studio.current).toMatchObject({ pending: 1, results: [b] });
  // The failure ends its own run and sets the message, but leaves the other run's result in place.
  await act(async () => replies[0]?.(Response.json({ detail: "Too fast." }, { status: 429 })));
  expect(studio.current).toMatchObject({ pending: 0, results: [b], error: "Too fast." });
});

test("pictures that go on as a job all reach the library", async () => {
  // Each fetch takes the next entry: first the name of a job, then its finished state. Both
  // pictures are in `assets`, while `asset` alone would give just one.
  const replies = [{ job: "1" }, { status: "done", asset: a, assets: [a, b] }];
  vi.stubGlobal("fetch", async () => Response.json(replies.shift()));
  const request = { prompt: "a fox", size: "1024x1024", n: 2, brand_kit_id: null } as const;
  expect(await generateImages({ ...request, use_default_kit: false })).toEqual([a, b]);
});

// The first row is 200 characters at 0.015 / 750 each, which is 0.004; the last has neither a
// price nor a model and comes to 0.
test.each([
  ["voiceover", "x".repeat(200), undefined, 0.004],
  ["voiceover", "x".repeat(1500), undefined, 0.03],
  ["edit", "", { id: "m", label: "", price: 0.5 } satisfies StudioModel, 0.5],
  ["edit", "", undefined, 0],
])("%s is estimated", (id, text, model, usd) => {
  expect(estimateCost(tool(id, [0, 0]), { text, params: {}, count: 1, model })).toBeCloseTo(usd, 6);
});

// The word and the five-digit value are left out; the others come back in capitals with a leading
// "#".
test("colors are read from what people type", () => {
  expect(parseHexColors("0b1f3a, #f5a623 red #12345")).toEqual(["#0B1F3A", "#F5A623"]);
});
