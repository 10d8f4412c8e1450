/** Which models there are: the control plane's catalog, or the built-in one, and the user's own models. */
import type { CloudModel, CloudModelCatalog } from "../../lib/models/records.ts";
import { createLocalStore } from "../localStore.ts";
import { BUILTIN_MODEL_GROUPS, builtinModels } from "./builtinCatalog.ts";
import { createListStore } from "./stores.ts";
import type { CustomModel, ModelEntry, ModelGroup, ModelProvider, ModelTier } from "./types.ts";

/**
 * Written by `ingestRemoteModelCatalog` and rebuilt field by field in `readRemoteCatalog`; a new
 * field has to be added to both, or it is lost on reading.
 */
interface RemoteCatalog {
  groups: ModelGroup[];
  /** No model is connected: a stand-in answers behind all these names. */
  isPractice: boolean;
  /** Time of arrival in ms. */
  ts: number;
}

/**
 * Null means that no usable catalog is stored, and `catalogGroups` then takes the built-in one.
 * The reader can be named here, above its definition, only because it is a function declaration;
 * the same goes for `isCustomModel` below.
 */
export const remoteCatalogStore = createLocalStore<RemoteCatalog | null>({
  key: "tarnwick.models.remote",
  read: readRemoteCatalog,
});
export const customModelStore = createListStore("tarnwick.models.custom", isCustomModel);

/**
 * Groups, lists and entries are copied, because `modelGroupsWithCustom` pushes into the lists and
 * would otherwise change the store's value or the built-in constant. Objects inside an entry, such
 * as its cost, are still shared.
 */
export function catalogGroups(): ModelGroup[] {
  const remote = remoteCatalogStore.get()?.groups;
  const groups = remote?.length ? remote : BUILTIN_MODEL_GROUPS;
  return groups.map(({ group, models }) => ({ group, models: models.map((model) => ({ ...model })) }));
}

export function modelGroupsWithCustom(): ModelGroup[] {
  const groups = catalogGroups();
  for (const model of loadCustomModels()) addToGroup(groups, model.group || "Custom", model);
  return groups;
}

/**
 * The user's models come last, so in `findModel` a catalog entry wins over a custom one with the
 * same id.
 */
export const allModels = (): ModelEntry[] => [
  ...catalogGroups().flatMap((group) => group.models),
  ...loadCustomModels(),
];

/** Ids of the built-in catalog keep working against a catalog that names the same models otherwise. */
export function findModel(id: string, models: readonly ModelEntry[] = allModels()): ModelEntry | undefined {
  const override = builtinModels.find((model) => model.id === id)?.modelOverride;
  // An exact id wins. Next, "anthropic-opus" finds an entry whose id or override is
  // "claude-opus-5-5"; last, the id itself may be an override. Without the check of `override`, an
  // id like "auto", which has none, would match any entry that has none either.
  return (
    models.find((model) => model.id === id) ??
    models.find((model) => override && (model.id === override || model.modelOverride === override)) ??
    models.find((model) => model.modelOverride === id)
  );
}

/** Whether the last list came from the practice model. */
export const isPracticeCatalog = (): boolean => remoteCatalogStore.get()?.isPractice ?? false;

export const loadCustomModels = (): CustomModel[] => customModelStore.get();

/**
 * A model with the same id is replaced, and the new one moves to the end of the list.
 */
export function addCustomModel(model: ModelEntry): void {
  customModelStore.set((models) => [
    ...models.filter((other) => other.id !== model.id),
    { ...model, custom: true },
  ]);
}

export function removeCustomModel(id: string): void {
  customModelStore.set((models) => models.filter((model) => model.id !== id));
}

/** Takes over the reply of the control plane's model list; one without models changes nothing. */
export function ingestRemoteModelCatalog(reply: CloudModelCatalog | null): void {
  const met: ModelGroup[] = [];
  for (const model of reply?.models ?? []) addToGroup(met, model.group, entryOfCloudModel(model));
  if (!met.length) return;
  // Follows the order of the reply's group names; a name without models drops out. The set then
  // appends the groups that weren't named: models met as A, B, C with the names C, X, A give C, A,
  // B.
  const ordered = (reply?.groups ?? []).flatMap((name) => met.find(({ group }) => group === name) ?? []);
  const groups = [...new Set([...ordered, ...met])];
  remoteCatalogStore.set({ groups, isPractice: reply?.is_practice ?? false, ts: Date.now() });
}

/**
 * Changes the list it is given, so callers pass one of their own.
 */
function addToGroup(groups: ModelGroup[], name: string, model: ModelEntry): void {
  const group = groups.find((candidate) => candidate.group === name);
  if (group) group.models.push(model);
  else groups.push({ group: name, models: [model] });
}

const TIER_HINTS: Record<string, string> = { frontier: "frontier", fast: "fast" };
const PROVIDERS: Record<string, ModelProvider> = {
  anthropic: "anthropic",
  openai: "openai",
  xai: "xai",
  "x-ai": "xai",
  ostrel: "auto",
};
/**
 * Rounding removes what binary fractions leave: 0.29 * 100 is 28.999999999999996 and becomes 29. A
 * missing price counts as 0.
 */
const cents = (dollars: number | undefined) => Math.round((dollars ?? 0) * 100);

/**
 * A provider that isn't in the table becomes "openrouter". The override falls back to the id, and
 * a context of 0 is left undefined rather than taken for a size.
 */
function entryOfCloudModel(model: CloudModel): ModelEntry {
  return {
    id: model.id,
    label: model.label,
    hint: model.served_by ?? TIER_HINTS[model.tier] ?? "smart routing",
    provider: PROVIDERS[model.provider] ?? "openrouter",
    tier: model.tier as ModelTier,
    modelClass: model.model_class,
    modelOverride: model.model_override || model.id,
    contextSize: model.context || undefined,
    capabilities: { tools: Boolean(model.tools), vision: Boolean(model.vision) },
    cost: { in: cents(model.input_per_m), out: cents(model.output_per_m), cache: 0 },
    group: model.group,
    recommended: model.recommended ?? false,
  };
}

function readRemoteCatalog(stored: unknown): RemoteCatalog | null {
  const catalog = stored as Partial<RemoteCatalog> | null;
  // One group without a list of models rejects the whole catalog, since later code maps over each
  // list.
  if (!Array.isArray(catalog?.groups) || !catalog.groups.every((group) => Array.isArray(group?.models)))
    return null;
  const groups = catalog.groups.map(({ group, models }) => ({
    group,
    models: models.map((model) => ({ ...model, modelOverride: model.modelOverride || model.id })),
  }));
  return { groups, isPractice: catalog.isPractice === true, ts: Number(catalog.ts) || 0 };
}

function isCustomModel(value: unknown): value is CustomModel {
  return typeof (value as Partial<CustomModel> | null)?.id === "string";
}
