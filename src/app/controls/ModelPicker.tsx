/*
 * Turns the groups of models into the options of a dropdown and drops a group that has nothing
 * left to show. The icon of an option comes from vendorIconFor, which tries fixed cases first,
 * then patterns over id and label, then the provider. The last row chooses no model but asks for
 * the settings of models.
 */
import { requestSettings } from "../../services/buses.ts";
import {
  isModelVisible,
  type ModelEntry,
  modelGroupsWithCustom,
  onModelsChange,
} from "../../services/models/index.ts";
import type { IconName } from "../icons/Icon.tsx";
import { useStored } from "../useStored.ts";
import { Dropdown, type DropdownProps } from "./Dropdown.tsx";

type ModelPickerProps = Pick<
  DropdownProps,
  "value" | "onChange" | "className" | "title" | "label" | "align" | "disabled"
>;

/** A dropdown over the models that the user has not hidden, with the maker's mark beside each. */
export function ModelPicker(props: ModelPickerProps) {
  const all = useStored(onModelsChange, modelGroupsWithCustom);
  const groups = all.flatMap(({ group, models }) => {
    // What is chosen is shown, though it may have been hidden since.
    const shown = models.filter((model) => model.id === props.value || isModelVisible(model));
    const options = shown.map((model) => ({
      value: model.id,
      label: model.label,
      hint: model.hint,
      icon: vendorIconFor(model, group),
    }));
    return options.length > 0 ? [{ group, options }] : [];
  });
  // A caller's label replaces "Model", as the spread comes after it; groups and lastRow come later
  // still and stay as built here.
  return <Dropdown label="Model" showHints {...props} groups={groups} lastRow={CONNECT} />;
}

const CONNECT = {
  label: "Connect a model…",
  icon: "plug",
  run: () => requestSettings("models"),
} as const;

/**
 * The first match wins, so order counts: "deepseek-r1-distill-llama" gets the Meta mark. The word
 * bounds let "o3-mini" match, but not "foo3".
 */
const VENDOR_PATTERNS: [RegExp, IconName][] = [
  [/claude|anthropic/, "vendor-anthropic"],
  [/\bgpt|openai|\bo[134]\b/, "vendor-openai"],
  [/grok|xai/, "vendor-xai"],
  [/gemini|palm|gemma/, "vendor-gemini"],
  [/llama|meta/, "vendor-meta"],
  [/deepseek/, "vendor-deepseek"],
  [/mistral|mixtral|codestral/, "vendor-mistral"],
  [/qwen/, "vendor-qwen"],
  [/kimi|moonshot/, "vendor-kimi"],
];
const PROVIDER_ICONS: Record<string, IconName> = {
  anthropic: "vendor-anthropic",
  openai: "vendor-openai",
  xai: "vendor-xai",
};

export function vendorIconFor(
  model: Pick<ModelEntry, "id" | "label" | "provider">,
  group: string,
): IconName | undefined {
  if (model.id === "auto") return "vendor-auto";
  // Must come before the patterns, or an id such as "varo-gpt" would get the mark of OpenAI.
  if (group === "VARO" || model.id.startsWith("varo")) return "vendor-ostrel";
  const name = `${model.id} ${model.label}`.toLowerCase();
  // Undefined when neither the patterns nor the provider fit.
  return VENDOR_PATTERNS.find(([pattern]) => pattern.test(name))?.[1] ?? PROVIDER_ICONS[model.provider];
}
