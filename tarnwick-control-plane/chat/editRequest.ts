import { z } from "zod";
import type { ChatRequest } from "../models/modelServer.ts";

export const editBody = z.object({
  instruction: z.string().trim().min(1, "Say what to change."),
  file_path: z.string().default(""),
  language: z.string().default(""),
  selection: z.string().default(""),
  full_file: z.string().default(""),
  surrounding: z.string().default(""),
  related_files: z.array(z.unknown()).default([]),
  privacy_strict: z.boolean().optional(),
});

/** Enough of a long file to understand the selection. */
const FILE_WINDOW = 40_000;

function windowAround(file: string, selection: string): string {
  if (file.length <= FILE_WINDOW) return file;
  const middle = Math.max(0, file.indexOf(selection)) + selection.length / 2;
  const start = Math.min(Math.max(0, Math.floor(middle - FILE_WINDOW / 2)), file.length - FILE_WINDOW);
  return file.slice(start, start + FILE_WINDOW);
}

const tag = (name: string, text: string) => (text ? `<${name}>\n${text}\n</${name}>\n\n` : "");

export function toEditRequest(body: z.output<typeof editBody>, model: string): ChatRequest {
  const related = body.related_files.map((file) => (typeof file === "string" ? file : JSON.stringify(file)));
  return {
    model,
    stream: true,
    stream_options: { include_usage: true },
    messages: [
      {
        role: "system",
        content:
          "You edit code in place. Your whole reply replaces the selection in the file: no explanation, no code fence, the same indentation, nothing of the file around it.",
      },
      {
        role: "user",
        content:
          `<file path="${body.file_path}" language="${body.language}">\n${windowAround(body.full_file, body.selection)}\n</file>\n\n${tag("surrounding", body.surrounding)}${tag("related", related.join("\n\n"))}<selection>\n${body.selection}\n</selection>\n\n${tag("instruction", body.instruction)}`.trimEnd(),
      },
    ],
  };
}

/** "Here is the code:" and blank lines, behind which a fence may be on its way. */
const ANNOUNCEMENT = /^[^\n]*(:\s*\n\s*`{0,2})?$/;
const ANNOUNCED = /^[^\n]*:\s*\n\s*(?=```)/;
const FENCE_END = /(^|\n)```[ \t]*\r?\n/;

/**
 * Takes off the code fence that many models can't leave out, and what they say around it, without waiting for the end
 * of the text. In a text with fences of its own (`isProse`), only one around all of it is none of the text.
 */
export async function* withoutFence(pieces: AsyncIterable<string>, isProse = false): AsyncGenerator<string> {
  let held = "";
  let state: "start" | "fenced" | "plain" | "ended" = "start";
  for await (const piece of pieces) {
    // The rest is heard all the same: an answer that is broken off there has failed.
    if (state === "ended") continue;
    held += piece;
    if (state === "start") {
      const start = isProse ? held.trimStart() : held.trimStart().replace(ANNOUNCED, "");
      if (start.startsWith("```")) {
        if (!start.includes("\n")) continue;
        held = start.slice(start.indexOf("\n") + 1);
        state = "fenced";
      } else if (isProse ? "```".startsWith(start) : ANNOUNCEMENT.test(start)) continue;
      else state = "plain";
    }
    const end = state === "fenced" && !isProse ? FENCE_END.exec(held) : null;
    if (end) {
      held = held.slice(0, end.index);
      state = "ended";
    }
    // The closing fence may still be on its way: keep back what could be its beginning.
    const keep = state === "fenced" ? (/\s*`{0,3}\s*$/.exec(held)?.[0].length ?? 0) : 0;
    const ready = held.slice(0, held.length - keep);
    held = held.slice(held.length - keep);
    if (ready) yield ready;
  }
  const rest = state === "fenced" ? held.replace(/\s*```\s*$/, "") : held;
  if (rest) yield rest;
}
