/*
 * Holds the models and their figures that are written into the code, as constants built once when
 * the module loads. The groups stand in for a remote catalog in `catalogGroups`, and their
 * flattened form lets `findModel` turn a built-in id into its `modelOverride`. Context sizes,
 * abilities and costs are kept apart from the entries, in a table that shares their ids. An id
 * therefore has to be changed in both places, or the entry loses its figures.
 */
import type { ModelEntry, ModelGroup, ModelSpecs } from "./types.ts";

/**
 * Has to be the id of an entry below and a key of `MODEL_SPECS`; it is both now, so renaming that
 * model means changing all three.
 */
export const DEFAULT_MODEL_ID = "varo-frontier";

/** Used until the control plane has told its own catalog. */
export const BUILTIN_MODEL_GROUPS: readonly ModelGroup[] = [
  {
    group: "VARO",
    models: [
      {
        id: "auto",
        label: "Auto",
        hint: "smart routing",
        provider: "auto",
        tier: "auto",
        modelClass: "ostrel-varo-1.0",
        group: "VARO",
      },
      {
        id: "varo-free",
        label: "VARO - Free",
        hint: "free tier",
        provider: "openrouter",
        tier: "fast",
        modelClass: "ostrel-vesko-1.0",
        group: "VARO",
      },
      {
        id: "varo-fast",
        label: "VARO - Fast",
        hint: "vesko-class",
        provider: "anthropic",
        tier: "fast",
        modelClass: "ostrel-vesko-1.0",
        group: "VARO",
      },
      {
        id: "varo-frontier",
        label: "VARO - Frontier",
        hint: "varo-class",
        provider: "anthropic",
        tier: "frontier",
        modelClass: "ostrel-varo-1.0",
        group: "VARO",
      },
    ],
  },
  {
    group: "Anthropic",
    models: [
      {
        id: "anthropic-opus",
        label: "Claude Opus 5.5",
        hint: "most capable",
        provider: "anthropic",
        tier: "frontier",
        modelClass: "chat-frontier",
        modelOverride: "claude-opus-5-5",
        group: "Anthropic",
      },
      {
        id: "anthropic-sonnet",
        label: "Claude Sonnet 5.5",
        hint: "balanced",
        provider: "anthropic",
        tier: "frontier",
        modelClass: "chat-frontier",
        modelOverride: "claude-sonnet-5-5",
        group: "Anthropic",
      },
      {
        id: "anthropic-fable",
        label: "Claude Haiku 5.5",
        hint: "fast",
        provider: "anthropic",
        tier: "fast",
        modelClass: "chat-fast",
        modelOverride: "claude-haiku-5-5",
        group: "Anthropic",
      },
    ],
  },
  {
    group: "OpenAI",
    models: [
      {
        id: "openai-gpt-4.1",
        label: "GPT-4.1",
        hint: "flagship",
        provider: "openai",
        tier: "frontier",
        modelClass: "chat-openai",
        modelOverride: "gpt-4.1",
        group: "OpenAI",
      },
      {
        id: "openai-gpt-4.1-mini",
        label: "GPT-4.1 Mini",
        hint: "fast",
        provider: "openai",
        tier: "fast",
        modelClass: "chat-openai",
        modelOverride: "gpt-4.1-mini",
        group: "OpenAI",
      },
    ],
  },
];

/**
 * Keeps the order of the groups, and holds the very objects that stand in them, not copies: a
 * change to an entry here would show in `BUILTIN_MODEL_GROUPS` too. `catalogGroups` copies entries
 * before handing them out for that reason.
 */
export const builtinModels: readonly ModelEntry[] = BUILTIN_MODEL_GROUPS.flatMap((group) => group.models);

/**
 * Abilities are found by searching the text, so their order doesn't matter, and one that is left
 * out or misspelt is simply false, without an error. The three costs go by position: [300, 1500,
 * 30] becomes in 300, out 1500, cache 30. As a constant, this function has to stand above the
 * table, which calls it while the module loads.
 */
const specs = (
  contextSize: number,
  abilities: string,
  [input, output, cache]: [input: number, output: number, cache: number],
): ModelSpecs => ({
  contextSize,
  capabilities: {
    tools: abilities.includes("tools"),
    vision: abilities.includes("vision"),
    reasoning: abilities.includes("reasoning"),
  },
  cost: { in: input, out: output, cache },
});

/**
 * The keys are entry ids, not the names in `modelOverride`: "anthropic-opus" has a row,
 * "claude-opus-5-5" has none. There are also rows for ids that the built-in groups don't list,
 * such as "xai-grok-4". The type promises a value for every string, so a lookup by an unlisted id
 * gives undefined without the compiler saying so.
 */
export const MODEL_SPECS: Readonly<Record<string, ModelSpecs>> = {
  auto: specs(200_000, "tools vision reasoning", [300, 1500, 30]),
  "varo-free": specs(200_000, "tools vision", [0, 0, 0]),
  "varo-fast": specs(200_000, "tools vision", [100, 500, 10]),
  "varo-frontier": specs(200_000, "tools vision reasoning", [300, 1500, 30]),
  "anthropic-opus": specs(1_000_000, "tools vision reasoning", [500, 2500, 50]),
  "anthropic-sonnet": specs(1_000_000, "tools vision reasoning", [300, 1500, 30]),
  "anthropic-fable": specs(1_000_000, "tools vision", [100, 500, 10]),
  "openai-gpt-5.1": specs(400_000, "tools vision reasoning", [250, 1500, 25]),
  "openai-gpt-4.1": specs(1_047_576, "tools vision", [200, 800, 20]),
  "openai-gpt-4.1-mini": specs(1_047_576, "tools vision", [40, 160, 4]),
  "openai-o4-mini": specs(200_000, "tools vision reasoning", [110, 440, 11]),
  "xai-grok-4": specs(256_000, "tools vision reasoning", [300, 1500, 30]),
  "xai-grok-3": specs(131_072, "tools vision", [300, 1500, 30]),
  "xai-grok-3-mini": specs(131_072, "tools reasoning", [30, 50, 3]),
  "openrouter-gemini-2.5-pro": specs(1_048_576, "tools vision reasoning", [125, 1000, 12]),
  "openrouter-gemini-2.5-flash": specs(1_048_576, "tools vision reasoning", [75, 300, 7]),
  "openrouter-llama-4-maverick": specs(1_048_576, "tools vision", [50, 200, 5]),
  "openrouter-deepseek-r2": specs(131_072, "tools reasoning", [100, 300, 10]),
  "openrouter-deepseek-v3": specs(131_072, "tools", [30, 120, 3]),
  "openrouter-mistral-large": specs(131_072, "tools", [80, 240, 8]),
  "openrouter-qwen3-235b": specs(262_144, "tools reasoning", [60, 200, 6]),
};

/**
 * Belongs to no id, so whoever uses it has to choose it. It costs the same as "varo-frontier", but
 * has a context of 128,000 instead of 200,000 and no vision.
 */
export const FRONTIER_SPECS = specs(128_000, "tools reasoning", [300, 1500, 30]);
/**
 * The cheaper counterpart: the same context and abilities as `FRONTIER_SPECS`, at 80 instead of
 * 300 for input.
 */
export const FAST_SPECS = specs(128_000, "tools reasoning", [80, 400, 8]);
