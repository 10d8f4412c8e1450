/** One JSON payload of a model gateway's reply stream. */
export type SseEvent = Record<string, unknown>;

export interface SseParserOptions {
  /** Also read a last block that no blank line closed. Default: it is dropped as unfinished. */
  acceptUnclosed?: boolean;
  /** Throw the text of a payload's `error`. Default: the event is handed on like any other. */
  throwOnError?: boolean;
  /** Read a block's first "data:" line, whatever stands beside it. Default: "data:" must begin the block. */
  namedBlocks?: boolean;
}

export interface SseParser {
  /** The events that this piece of text completes. */
  push(text: string): SseEvent[];
  /** The events left when the stream has ended. */
  end(): SseEvent[];
  /** The stream said "[DONE]"; nothing after it counts. */
  readonly done: boolean;
}

/**
 * Takes a server-sent-event stream apart: blocks end at a blank line and count when they begin with
 * "data:"; a payload that is not a JSON object is skipped.
 */
export function createSseParser(options: SseParserOptions = {}): SseParser {
  let unfinished = "";
  let done = false;

  function read(blocks: string[]): SseEvent[] {
    const events: SseEvent[] = [];
    for (const block of blocks) {
      if (done) break;
      const payload = payloadOf(options.namedBlocks ? dataLineOf(block) : block);
      if (payload === "[DONE]") {
        done = true;
        continue;
      }
      const event = payload === null ? null : parseObject(payload);
      if (!event) continue;
      if (options.throwOnError && event.error) throw new Error(errorText(event.error));
      events.push(event);
    }
    return events;
  }

  return {
    push(text) {
      const blocks = (unfinished + text).split("\n\n");
      unfinished = blocks.pop() ?? "";
      return read(blocks);
    },
    end() {
      const rest = options.acceptUnclosed ? [unfinished] : [];
      unfinished = "";
      return read(rest);
    },
    get done() {
      return done;
    },
  };
}

const dataLineOf = (block: string) => block.split("\n").find((line) => line.startsWith("data:")) ?? "";

function payloadOf(block: string): string | null {
  const trimmed = block.trim();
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
