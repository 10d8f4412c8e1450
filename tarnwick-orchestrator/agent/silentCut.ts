import { MORE_CONTEXT } from "../../src/lib/modelChat/serverError.ts";

/** Fewer aren't worth a window: such a count leaves out what the server still knew. */
const SMALLEST_WINDOW = 1500;
const ABOUT_EQUAL = 0.15;
/** Estimates of what is new aren't wrong by as much as this and what is about equal lie apart. */
const SURELY_GROWN = 0.45;

interface Count {
  estimated: number;
  counted: number;
}

/**
 * Some local servers cut a conversation that is too long for them and say nothing: the model then forgets its
 * instructions and its task. What gives them away is a count that stays while the conversation grows.
 */
export class SilentCut {
  /** Since then, the server's count stays. */
  #first: Count = { estimated: 0, counted: 0 };
  /** Tokens that the server lets through; 0 while it seems to take everything. */
  window = 0;

  /**
   * Tells what a request held, what the server counted of it and what it says to see. Answers whether a cut has just
   * shown itself.
   */
  note({ estimated, counted }: Count, seenTokens: number): boolean {
    if (seenTokens > 0) {
      const isNews = this.window !== seenTokens;
      this.window = seenTokens;
      return isNews && estimated > seenTokens;
    }
    if (counted > this.window * (1 + ABOUT_EQUAL)) this.window = 0;
    const first = this.#first;
    const hasStayed = Math.abs(counted - first.counted) < first.counted * ABOUT_EQUAL;
    if (this.window > 0 || counted < SMALLEST_WINDOW || !hasStayed || estimated < first.estimated) {
      this.#first = { estimated, counted };
      return false;
    }
    if (estimated - first.estimated < counted * SURELY_GROWN) return false;
    this.window = Math.max(counted, first.counted);
    return true;
  }
}

export const crampedNotice = (window: number): string =>
  `A context of ${window.toLocaleString("en-US")} tokens is hardly enough for an agent: it forgets each step soon after. Choose a larger context size or another model, or ${MORE_CONTEXT}`;

export const cutNotice = (model: string, window: number): string =>
  `${model} sees only the last ${window.toLocaleString("en-US")} tokens: its server cuts off what is longer, and the agent forgets it. The conversation is shortened to fit. For longer work, ${MORE_CONTEXT}`;
