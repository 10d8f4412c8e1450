/*
 * Runs the model services through their index against localStorage: taking in a cloud catalog,
 * choosing a model, building request parameters, offering context sizes and naming served models.
 * The modules hold state, so each test starts with empty storage and a fresh import, kept in
 * `models`. The built-in catalog applies until a test ingests one of its own.
 */
import { beforeEach, expect, it, vi } from "vitest";
import type { CloudModel } from "../../lib/models/records.ts";

let models: typeof import("./index.ts");
beforeEach(async () => {
  localStorage.clear();
  // Without this the import would answer the cached modules, still holding the catalog of the test
  // before.
  vi.resetModules();
  models = await import("./index.ts");
});

const cloudModel = (fields: Partial<CloudModel>): CloudModel => ({
  id: "m",
  label: "M",
  tier: "frontier",
  provider: "x-ai",
  model_class: "chat-frontier",
  group: "Others",
  ...fields,
});
const opus = cloudModel({ id: "opus", label: "Opus", model_override: "claude-opus-5-5", recommended: true });

it("takes over the cloud's catalog, in its order, and an empty one not at all", () => {
  const changed = vi.fn();
  models.onModelsChange(changed);
  // Groups without models don't count as a catalog: no listener runs and the built-in groups stay.
  models.ingestRemoteModelCatalog({ models: [], groups: ["VARO"] });
  expect(changed).not.toHaveBeenCalled();
  expect(models.catalogGroups()[0]?.group).toBe("VARO");
  const auto = cloudModel({ id: "auto", tier: "auto", provider: "ostrel", group: "VARO", recommended: true });
  const late = cloudModel({ id: "late", group: "Unlisted", input_per_m: 1.25, context: 0 });
  // "Empty" has no model and drops out; "Unlisted" isn't among the groups and goes last.
  models.ingestRemoteModelCatalog({ models: [opus, late, auto], groups: ["VARO", "Empty", "Others"] });
  expect(changed).toHaveBeenCalledOnce();
  expect(models.catalogGroups().map(({ group }) => group)).toEqual(["VARO", "Others", "Unlisted"]);
  // 1.25 dollars become 125 hundredths, a missing price becomes 0, and the id stands in for the
  // missing override.
  expect(models.findModel("late")).toMatchObject({
    modelOverride: "late",
    provider: "xai",
    cost: { in: 125, out: 0 },
  });
  // "late" isn't marked as recommended, so its group stays hidden until choosing the model pins
  // it.
  expect(models.visibleModelGroups().map(({ group }) => group)).toEqual(["VARO", "Others"]);
  models.setSelectedModel("late");
  expect(models.visibleModelGroups()).toHaveLength(3);
});

it("keeps a choice made from the built-in catalog working against the cloud's ids", () => {
  models.setSelectedModel("anthropic-opus");
  models.ingestRemoteModelCatalog({ models: [opus] });
  // This read does the move: it finds "opus" for the old id and writes it back, which the next
  // line checks.
  expect(models.getSelectedModelId()).toBe("opus");
  expect(localStorage.getItem("tarnwick.model")).toBe("opus");
});

it("asks for Auto with the routing preference, and for the default model where an id is unknown", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  expect(models.modelRequestParams("auto")).toEqual({
    model_class: "ostrel-varo-1.0",
    model_override: "auto",
  });
  models.setAutoMode("cost");
  expect(models.modelRequestParams("auto").model_override).toBe("auto:cost");
  expect(models.modelRequestParams("gone")).toEqual({ model_class: "ostrel-varo-1.0" });
  expect(warn).toHaveBeenCalledExactlyOnceWith(
    '[models] "gone" is not in the catalog; falling back to varo-frontier',
  );
  warn.mockRestore();
});

it("offers the context sizes that a model has", () => {
  const sized = (contextSize: number) => ({ ...models.resolveModel("varo-frontier"), contextSize });
  const offered = (size: number) =>
    models.contextSizeOptions(sized(size)).map(({ id, label }) => [id, label]);
  expect(offered(128_000)).toEqual([[-1, "128K"]]);
  expect(offered(1_000_000)).toEqual([
    [-1, "200K"],
    [0, "1M"],
  ]);
  // 1,048,576 tokens round to 1.0 million, so the fixed size and the model's full size carry the
  // same label.
  expect(offered(1_048_576)).toEqual([
    [-1, "200K"],
    [1_000_000, "1M"],
    [0, "1M"],
  ]);
  expect(models.formatContextSize(1_500_000)).toBe("1.5M");
  localStorage.setItem("tarnwick.context", "500000");
  expect(models.getContextSizeChoice()).toBe(500_000);
  // A choice of 500K is capped at the model's 400K, and as a choice it turns into 0, the entry for
  // the full size.
  expect(models.effectiveContextSize(sized(400_000), 500_000)).toBe(400_000);
  expect(models.normalizeContextSizeChoice(sized(400_000), 500_000)).toBe(0);
});

it("names the models that servers report in their own spelling", () => {
  const cases = {
    "or:anthropic/claude-sonnet-5.5:beta": "Claude Sonnet 5.5",
    "claude-opus-5-5-20260101-v2:0": "Claude Opus 5.5",
    "somebody/else": undefined,
  };
  for (const [id, label] of Object.entries(cases)) expect(models.modelLabelForServedId(id), id).toBe(label);
});
