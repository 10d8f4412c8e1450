/*
 * Turns a request to change a piece of a file into a streaming chat request whose answer is meant
 * to replace the selection. editBody fills in what is missing, windowAround cuts a long file down,
 * and toEditRequest writes it all between tags into one user message.
 */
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
export const FILE_WINDOW = 40_000;

function windowAround(file: string, selection: string, length: number): string {
  if (file.length <= length) return file;
  // The first place where the selection occurs counts; if it isn't found, the window lies at the
  // start of the file. With 100 characters, a length of 20 and a selection of 4 at 10, the middle
  // is 12 and the window 2 to 22. With the selection at 96, the start is held at 80, so the window
  // stays full.
  const middle = Math.max(0, file.indexOf(selection)) + selection.length / 2;
  const start = Math.min(Math.max(0, Math.floor(middle - length / 2)), file.length - length);
  return file.slice(start, start + length);
}

const tag = (name: string, text: string) => (text ? `<${name}>\n${text}\n</${name}>\n\n` : "");

/** `length`: characters of the file that are shown around the selection. */
export function toEditRequest(
  body: z.output<typeof editBody>,
  model: string,
  length = FILE_WINDOW,
): ChatRequest {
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
          `<file path="${body.file_path}" language="${body.language}">\n${windowAround(body.full_file, body.selection, length)}\n</file>\n\n${tag("surrounding", body.surrounding)}${tag("related", related.join("\n\n"))}<selection>\n${body.selection}\n</selection>\n\n${tag("instruction", body.instruction)}`.trimEnd(),
      },
    ],
  };
}
