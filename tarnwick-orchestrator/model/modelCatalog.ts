import { z } from "zod";
import { FREE, type Price } from "../../src/lib/modelChat/usage.ts";

export interface ModelFacts {
  /** Tokens; 0 when unknown. */
  context: number;
  /** All 0 when unknown or free. */
  price: Price;
}

const UNKNOWN: ModelFacts = { context: 0, price: FREE };
const FRESH_MS = 10 * 60_000;

const entry = z.object({
  id: z.string(),
  model_class: z.string().optional(),
  model_override: z.string().optional(),
  context: z.number().default(0),
  input_per_m: z.number().default(0),
  output_per_m: z.number().default(0),
  cached_per_m: z.number().optional(),
});
const reply = z.object({ models: z.array(entry) });

/** Windows and prices, where the gateway tells them. Plain model servers don't; then nothing is limited or priced. */
export class ModelCatalog {
  readonly #url: string;
  readonly #token: string;
  #last: { at: number; entries: Promise<z.infer<typeof entry>[]> } | null = null;

  constructor(url: string, token: string) {
    this.#url = url;
    this.#token = token;
  }

  /** `names` from the most to the least certain. */
  async facts(names: readonly string[]): Promise<ModelFacts> {
    const entries = await this.#entries();
    for (const name of names) {
      const found =
        entries.find((model) => model.id === name || model.model_override === name) ??
        entries.find((model) => model.model_class === name);
      if (found) return { context: found.context, price: found };
    }
    return UNKNOWN;
  }

  /** Whether the gateway answers there, and no plain model server, which has no such list. */
  async isGateway(): Promise<boolean> {
    const entries = await this.#entries();
    return entries.length > 0 || this.#last === null;
  }

  #entries(): Promise<z.infer<typeof entry>[]> {
    if (!this.#last || Date.now() - this.#last.at > FRESH_MS) {
      this.#last = { at: Date.now(), entries: this.#fetch() };
    }
    return this.#last.entries;
  }

  async #fetch(): Promise<z.infer<typeof entry>[]> {
    try {
      const response = await fetch(`${this.#url}/models`, {
        headers: this.#token ? { authorization: `Bearer ${this.#token}` } : {},
        signal: AbortSignal.timeout(5000),
      });
      if (response.status >= 500) throw new Error(`status ${response.status}`);
      const parsed = reply.safeParse(await response.json());
      return parsed.success ? parsed.data.models : [];
    } catch {
      // Asked again with the next request: without prices no spending limit would hold.
      this.#last = null;
      return [];
    }
  }
}
