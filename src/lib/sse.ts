/** One JSON payload of a model gateway's reply stream. */
export type SseEvent = Record<string, unknown>;

export interface SseParserOptions {
  /** Reads also a last block that no blank line closed. Default: it is dropped as unfinished. */
  acceptUnclosed?: boolean;
  /** Throw the text of a payload's `error`. Default: the event is handed on like any other. */
  throwOnError?: boolean;
  /** Read a block's first "data:" line, whatever stands beside it. Default: "data:" must begin the block. */
  namedBlocks?: boolean;
  /** Every line is an event by itself, also the last one, as model servers write them with or without blank lines. */
  lines?: boolean;
}

export interface SseParser {
  /** The events that this piece of text completes. */
  push(text: string): SseEvent[];
  /** The events left when the stream has ended. */
  end(): SseEvent[];
  /** The stream said "[DONE]"; nothing after it counts. */
  readonly done: boolean;
  /** A record couldn't be read, so that something is missing. */
  readonly isDamaged: boolean;
}

/**
 * Takes a server-sent-event stream apart: blocks end at a blank line and count when they begin with
 * "data:"; a payload that is not a JSON object is skipped.
 */
export function createSseParser(options: SseParserOptions = {}): SseParser {
  let unfinished = "";
  let done = false;
  let isDamaged = false;

  function read(blocks: string[]): SseEvent[] {
    const events: SseEvent[] = [];
    for (const block of blocks) {
      if (done) break;
      const payload = payloadOf(options.namedBlocks ? dataLineOf(block) : block, options.lines);
      if (payload === "[DONE]") {
        done = true;
        continue;
      }
      const event = payload === null ? null : parseObject(payload);
      isDamaged ||= !event && payload?.startsWith("{") === true;
      if (!event) continue;
      if (options.throwOnError && event.error) throw new Error(errorText(event.error));
      events.push(event);
    }
    return events;
  }

  return {
    push(text) {
      const blocks = (unfinished + text).split(options.lines ? "\n" : BLANK_LINE);
      unfinished = blocks.pop() ?? "";
      return read(blocks);
    },
    end() {
      const rest = options.acceptUnclosed || options.lines ? [unfinished] : [];
      unfinished = "";
      return read(rest);
    },
    get done() {
      return done;
    },
    get isDamaged() {
      return isDamaged;
    },
  };
}

const dataLineOf = (block: string) => block.split("\n").find((line) => line.startsWith("data:")) ?? "";

const BLANK_LINE = /\n\r?\n/;

function payloadOf(block: string, acceptsBare = false): string | null {
  const trimmed = block.trim();
  if (acceptsBare && trimmed.startsWith("{")) return trimmed;
  return trimmed.startsWith("data:") ? trimmed.slice("data:".length).trim() : null;
}

function parseObject(text: string): SseEvent | null {
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === "object" && value !== null ? (value as SseEvent) : null;
  } catch {
    return null;
  }
}

function errorText(error: unknown): string {
  return typeof error === "string" ? error : JSON.stringify(error);
}
