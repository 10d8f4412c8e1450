import { type ModelEntry, onModelsChange, visibleModelGroups } from "../../services/models/index.ts";
import type { IconName } from "../icons/Icon.tsx";
import { useStored } from "../useStored.ts";
import { Dropdown, type DropdownProps } from "./Dropdown.tsx";

type ModelPickerProps = Pick<
  DropdownProps,
  "value" | "onChange" | "className" | "title" | "label" | "align" | "disabled"
>;

/** A dropdown over the models that the user has not hidden, with the maker's mark beside each. */
export function ModelPicker(props: ModelPickerProps) {
  const groups = useStored(onModelsChange, visibleModelGroups).map(({ group, models }) => ({
    group,
    options: models.map((model) => ({
      value: model.id,
      label: model.label,
      hint: model.hint,
      icon: vendorIconFor(model, group),
    })),
  }));
  return <Dropdown label="Model" {...props} groups={groups} />;
}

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
  if (group === "VARO" || model.id.startsWith("varo")) return "vendor-ostrel";
  const name = `${model.id} ${model.label}`.toLowerCase();
  return VENDOR_PATTERNS.find(([pattern]) => pattern.test(name))?.[1] ?? PROVIDER_ICONS[model.provider];
}
