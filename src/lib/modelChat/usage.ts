/** What an answer used and costs: counted once, for the ledger and for whoever shows it. */
import { textTokens } from "./textTokens.ts";

export interface Usage {
  /** With the cached ones. */
  input_tokens: number;
  output_tokens: number;
  /** Of the input, what the server still knew. */
  cached_tokens?: number;
  /** US dollars, where the server tells them. */
  cost_usd?: number;
}

/** US dollars per million tokens. */
export interface Price {
  input_per_m: number;
  output_per_m: number;
  /** For cached input; left out: as all input. */
  cached_per_m?: number | undefined;
}

/** The gateway tells with each answer what it books, so that whoever shows the cost shows the same. */
export const PRICE_HEADER = "x-varo-price";
/** How many tokens of a request its model sees, from servers that cut off the rest without a word. */
export const SEEN_HEADER = "x-varo-seen-tokens";

/** Or nobody has said what it costs. */
export const FREE: Price = { input_per_m: 0, output_per_m: 0 };

const count = (value: unknown): number => (typeof value === "number" && value > 0 ? value : 0);

/** Servers name the counts differently. null when they counted nothing. */
export function readUsage(value: unknown): Usage | null {
  if (typeof value !== "object" || value === null) return null;
  const usage = value as Record<string, unknown>;
  const details = (usage.prompt_tokens_details ?? usage.input_tokens_details ?? {}) as Record<
    string,
    unknown
  >;
  const cached = count(
    details.cached_tokens ??
      usage.prompt_cache_hit_tokens ??
      usage.cache_read_input_tokens ??
      usage.cached_tokens,
  );
  const input = count(usage.prompt_tokens ?? usage.input_tokens);
  const written = count(usage.completion_tokens ?? usage.output_tokens);
  if (input + written === 0) return null;
  const unnamed = Math.max(0, count(usage.total_tokens) - input - written);
  const known = cached + count(usage.cache_creation_input_tokens);
  // Some count as input only what was new to them.
  const isApart = cached > input || (known > 0 && unnamed === known);
  return {
    input_tokens: isApart ? input + known : input,
    // Some leave the thoughts out of the answer's count, and only the sum tells of them.
    output_tokens: isApart ? written : written + unnamed,
    ...(cached > 0 && { cached_tokens: cached }),
    ...(typeof usage.cost === "number" && { cost_usd: usage.cost }),
  };
}

export function costOf(
  { input_tokens, output_tokens, cached_tokens = 0, cost_usd }: Usage,
  price?: Price,
): number {
  if (cost_usd !== undefined) return cost_usd;
  if (!price) return 0;
  const { input_per_m, output_per_m, cached_per_m = input_per_m } = price;
  const fresh = input_tokens - cached_tokens;
  return (fresh * input_per_m + cached_tokens * cached_per_m + output_tokens * output_per_m) / 1e6;
}

export const IMAGE_TOKENS = 1100;

/** About how many tokens a record has, with all that is in it. */
export function valueTokens(value: unknown): number {
  if (typeof value === "string") return textTokens(value);
  if (typeof value !== "object" || value === null) return 1;
  return Object.entries(value).reduce((sum, [name, member]) => {
    // This member is the application's own, and isn't sent.
    if (name === "answered_by" || member === undefined) return sum;
    if (name === "image_url") return sum + IMAGE_TOKENS;
    return sum + valueTokens(member) + (Array.isArray(value) ? 0 : 2);
  }, 0);
}

/** About what a request holds, for servers that don't count. */
export const requestTokens = ({
  messages,
  tools,
}: {
  messages: readonly unknown[];
  tools?: unknown;
}): number => valueTokens(messages) + (tools ? textTokens(JSON.stringify(tools)) : 0);

/** What a request and its answer used, whole or not: as the server counted, else about. */
export function usageOf(
  request: Parameters<typeof requestTokens>[0],
  { counted, writtenTokens }: { counted: Usage | null; writtenTokens: number },
): Usage {
  return {
    ...counted,
    input_tokens: counted?.input_tokens || requestTokens(request),
    output_tokens: counted?.output_tokens || writtenTokens,
  };
}
