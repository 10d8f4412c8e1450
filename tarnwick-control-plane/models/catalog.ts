import type { CloudModel, CloudModelCatalog } from "../../src/lib/models/records.ts";
import type { Settings } from "../settings.ts";
import type { FoundServer } from "./findServer.ts";

type Entry = Pick<
  CloudModel,
  "id" | "label" | "tier" | "provider" | "model_class" | "group" | "model_override"
>;

/** Always there: the application's own choices route by class, whatever server is behind them. */
const ROUTED: Entry[] = [
  {
    id: "auto",
    label: "Auto",
    tier: "auto",
    provider: "ostrel",
    model_class: "ostrel-varo-1.0",
    group: "VARO",
  },
  {
    id: "varo-fast",
    label: "VARO - Fast",
    tier: "fast",
    provider: "ostrel",
    model_class: "ostrel-vesko-1.0",
    group: "VARO",
  },
  {
    id: "varo-frontier",
    label: "VARO - Frontier",
    tier: "frontier",
    provider: "ostrel",
    model_class: "ostrel-varo-1.0",
    group: "VARO",
  },
];

/** Models that the application knows by itself. Kept, so that a stored choice of one still finds its entry. */
const KNOWN: Entry[] = [
  {
    id: "anthropic-opus",
    label: "Claude Opus 5.5",
    tier: "frontier",
    provider: "anthropic",
    model_class: "chat-frontier",
    model_override: "claude-opus-5-5",
    group: "Anthropic",
  },
  {
    id: "anthropic-sonnet",
    label: "Claude Sonnet 5.5",
    tier: "frontier",
    provider: "anthropic",
    model_class: "chat-frontier",
    model_override: "claude-sonnet-5-5",
    group: "Anthropic",
  },
  {
    id: "anthropic-fable",
    label: "Claude Haiku 5.5",
    tier: "fast",
    provider: "anthropic",
    model_class: "chat-fast",
    model_override: "claude-haiku-5-5",
    group: "Anthropic",
  },
  {
    id: "openai-gpt-4.1",
    label: "GPT-4.1",
    tier: "frontier",
    provider: "openai",
    model_class: "chat-openai",
    model_override: "gpt-4.1",
    group: "OpenAI",
  },
  {
    id: "openai-gpt-4.1-mini",
    label: "GPT-4.1 Mini",
    tier: "fast",
    provider: "openai",
    model_class: "chat-openai",
    model_override: "gpt-4.1-mini",
    group: "OpenAI",
  },
];

const DEFAULT_CONTEXT = 128_000;
/** Servers with hundreds of models would bury the pickers: there, users pin what they want. */
const MOST_RECOMMENDED = 24;

const VISION = /vision|vl\b|llava|pixtral|gemma-?3|gpt-4|gpt-5|claude|gemini|grok-4/i;
const SMALL = /mini|nano|flash|haiku|fast|small|[:-][1-9](\.\d)?b\b/i;
const PROVIDERS: [RegExp, string][] = [
  [/claude/i, "anthropic"],
  [/^gpt|^o\d|\/gpt/i, "openai"],
  [/grok/i, "xai"],
];

export function buildCatalog(
  settings: Settings,
  found: FoundServer,
): Required<Omit<CloudModelCatalog, "plan">> {
  const { server, models: offered, isPractice } = found;
  const price = (id: string) => settings.models.prices[id] ?? { input_per_m: 0, output_per_m: 0 };
  const defaultModel = pickModel(settings, found, "default").model;
  const defaultContext = offered.find(({ id }) => id === defaultModel)?.context || DEFAULT_CONTEXT;
  const isOffered = (id: string) => offered.some((model) => model.id === id) || id in settings.models.map;
  const servedBy = (model: string) => (isPractice ? "The practice model" : `${model} at ${server.name}`);
  const entry = (known: Entry, recommended: boolean): CloudModel => {
    const { model } = pickModel(settings, found, known.model_override ?? known.id);
    return {
      ...known,
      served_by: servedBy(model),
      context: offered.find(({ id }) => id === model)?.context || defaultContext,
      tools: true,
      vision: !isPractice && VISION.test(model),
      ...price(model),
      recommended,
    };
  };
  const own = offered
    .filter(({ id }) => !KNOWN.some(({ model_override }) => model_override === id))
    .map(
      (model): CloudModel => ({
        id: model.id,
        label: isPractice ? server.name : model.id,
        tier: SMALL.test(model.id) ? "fast" : "frontier",
        provider: PROVIDERS.find(([pattern]) => pattern.test(model.id))?.[1] ?? "other",
        model_class: "chat-frontier",
        model_override: model.id,
        served_by: "",
        context: model.context || DEFAULT_CONTEXT,
        tools: true,
        vision: !isPractice && VISION.test(model.id),
        ...price(model.id),
        group: isPractice ? "Practice" : server.name,
        // The practice model stands in the list already, behind the usual names.
        recommended:
          !isPractice && (offered.length <= MOST_RECOMMENDED || model.id in settings.models.prices),
      }),
    );
  const routed = ROUTED.map((known) => {
    // Nobody should take the stand-in for a real model because of a familiar name.
    const label = isPractice ? `${known.label} (practice)` : known.label;
    return entry({ ...known, label }, !isPractice || known.id === "varo-frontier");
  });
  const models = [
    ...routed,
    ...own,
    ...KNOWN.map((known) => entry(known, isOffered(known.model_override ?? ""))),
  ];
  const tabModel = pickModel(settings, found, "tab").model;
  const tab_problem = server.manners.ponder.has(tabModel)
    ? `${tabModel} thinks before it writes, which takes too long for suggestions. Name a quicker model as "tab" in the "map" of "models" in the control plane's settings.json.`
    : "";
  const groups = [...new Set(models.map(({ group }) => group))];
  return { models, groups, tab_problem, is_practice: isPractice };
}

export interface ModelPick {
  /** The server's own id. */
  model: string;
  /** False when the name asked for a certain model that the server doesn't have. */
  asAsked: boolean;
}

/** Names that mean "you choose", not a certain model. */
const CLASSES = /^(default|auto|auto:.*|ostrel-.*|varo-.*|chat-.*|edit|tab)$/;

/**
 * `names`, the most certain first: catalog ids, overrides, model classes, "auto:<preference>" or jobs such as "tab".
 * The first one that the settings map or the server offers wins; otherwise the default model answers.
 */
export function pickModel(settings: Settings, { models }: FoundServer, ...names: string[]): ModelPick {
  const { map } = settings.models;
  const find = (name: string | undefined) =>
    name ? (map[name] ?? models.find(({ id }) => id === name)?.id) : undefined;
  const [asked = "auto"] = names;
  const known = [...ROUTED, ...KNOWN].find(
    ({ id, model_override }) => id === asked || model_override === asked,
  );
  const exact = find(asked) ?? find(known?.model_override);
  const routed = [known?.model_class, ...names.slice(1), "default"].map(find).find(Boolean);
  return {
    model: exact ?? routed ?? models[0]?.id ?? asked,
    // A server that lists nothing may have it all the same: its own answer tells.
    asAsked: exact !== undefined || CLASSES.test(asked) || models.length === 0,
  };
}
