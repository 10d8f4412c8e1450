/** What servers tell of their models, in whatever form. */

export type ListedModel = Record<string, unknown> & { id: string };

/** The usual record with `data`, one with `models`, or the bare list; of records or of names. */
export function readModelList(value: unknown): ListedModel[] {
  const { data, models = data } = (value ?? {}) as { data?: unknown; models?: unknown };
  const list = [value, data, models].find(Array.isArray) ?? [];
  return list.flatMap((entry: unknown) => {
    const {
      id,
      name = id,
      ...facts
    } = (typeof entry === "string" ? { id: entry } : (entry ?? {})) as ListedModel;
    const known = id ?? name;
    return typeof known === "string" && known ? [{ ...facts, id: known }] : [];
  });
}

/** The names under which servers report a model's context window. */
const CONTEXT_FIELDS = [
  "context_length",
  "max_model_len",
  "loaded_context_length",
  "max_context_length",
  "context_window",
  "n_ctx",
  "max_input_tokens",
];

/** In tokens; 0: unknown. */
export function contextOf(model: ListedModel, fields = CONTEXT_FIELDS): number {
  const facts = { ...model, ...(model.meta as object | undefined) } as Record<string, unknown>;
  const found = fields.map((field) => facts[field]).find((value) => typeof value === "number" && value > 0);
  return (found as number | undefined) ?? 0;
}

function ownListAt({ id, owned_by }: ListedModel): string {
  if (owned_by === "library" || id.startsWith("hf.co/")) return "/api/ps";
  return owned_by === "organization_owner" ? "/api/v0/models" : "";
}
const LOADED_FIELDS = ["context_length", "loaded_context_length"];

/**
 * Ollama and LM Studio list no windows, but tell there how large that of each loaded model is. They cut silently what is
 * longer. Both are known by whom they name as a model's owner, Ollama also by where it has some from. "" for others.
 */
export const loadedModelsAt = (listed: readonly ListedModel[]): string =>
  listed.map(ownListAt).find(Boolean) ?? "";

/** The windows of the loaded models, from where `loadedModelsAt` says. */
export async function loadedWindows(server: string, path: string | null): Promise<Map<string, number>> {
  if (!path) return new Map();
  try {
    const reply = await fetch(new URL(path, server), { signal: AbortSignal.timeout(1000) });
    return new Map(
      readModelList(await reply.json()).map((model) => [model.id, contextOf(model, LOADED_FIELDS)]),
    );
  } catch {
    return new Map();
  }
}

/** Ollama takes a name without its tag as well. */
export const windowIn = (windows: ReadonlyMap<string, number>, model: string): number =>
  windows.get(model) ?? windows.get(`${model}:latest`) ?? 0;
