/** Names for the models that servers report, each in its own spelling. */
import { allModels } from "./catalog.ts";

/**
 * The order matters: were the ":" suffix cut before "or:", "or:foo" would shrink to "or". Cutting
 * ":0" first still leaves "-20260101-v2" for the last step.
 */
export const normalizeServedModelId = (id: string): string =>
  id
    .toLowerCase()
    .trim()
    .replace(/^or:/, "")
    .replace(/^.*\//, "")
    .replace(/:[a-z0-9-]+$/, "")
    .replaceAll(".", "-")
    .replace(/-20\d{6}(-v\d+)?(:\d+)?$/, "");

export function modelLabelForServedId(id: string | null | undefined): string | undefined {
  if (!id) return undefined;
  const models = allModels();
  const served = normalizeServedModelId(id);
  // An exact id wins over a normalised match, whatever the catalog's order.
  const model =
    models.find((candidate) => candidate.id === id) ??
    models.find((candidate) =>
      [candidate.modelOverride ?? candidate.id, candidate.id].map(normalizeServedModelId).includes(served),
    );
  return model?.label;
}
