import { modelLabelForServedId } from "../../services/models/index.ts";

/** Ids and classes of the product's own models. */
const OWN_MODEL_PATTERN = /^(?:auto$|ostrel-(?:varo|vesko|murin|ruvo)|varo-)/;

/** Who answered, as the user knows it. */
export function servedModelName(served?: string): string | undefined {
  if (!served) return undefined;
  return OWN_MODEL_PATTERN.test(served) ? "VARO" : (modelLabelForServedId(served) ?? served);
}
