import { findModel, modelLabelForServedId } from "../../services/models/index.ts";

/** Ids and classes of the product's own models. */
const OWN_MODEL_PATTERN = /^(?:ostrel-(?:varo|vesko|murin|ruvo)|varo-)/;
const OWN_NAME = "VARO";
const isOwn = (id: string) => id === "auto" || OWN_MODEL_PATTERN.test(id);

/** Who answered, as the user knows it. */
export function ownModelDisplayName(served?: string, picked?: string): string | undefined {
  if (!served) return undefined;
  const pickedClass = picked && findModel(picked)?.modelClass;
  if (isOwn(served) || picked === "auto" || (pickedClass && isOwn(pickedClass))) return OWN_NAME;
  return modelLabelForServedId(served) ?? served;
}
