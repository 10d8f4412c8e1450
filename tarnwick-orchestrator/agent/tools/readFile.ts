/*
 * Gives a text file as numbered lines, from the top or for a range, up to a limit of lines and of
 * characters. `files.noteRead` is told the whole text and which lines were shown, and the answer
 * names the lines that remain after them.
 */
import { extname } from "node:path";
import { z } from "zod";
import { readText } from "../../workspace/files.ts";
import { LONGEST_LINE } from "../longTexts.ts";
import { defineTool, ToolError } from "../tool.ts";

const MAX_LINES = 2000;
const MAX_CHARACTERS = 60_000;
const IMAGE = /^\.(png|jpe?g|gif|webp)$/i;

export const readFileTool = defineTool({
  name: "read_file",
  access: "read",
  isParallel: true,
  description: `Reads a text file with line numbers. At most ${MAX_LINES} lines come at once; name a range for more.`,
  parameters: z.object({
    path: z.string().describe("Path relative to the workspace folder"),
    view_range: z
      .array(z.int())
      .length(2)
      .optional()
      .describe("First and last line, counted from 1; -1 as the last means the end"),
  }),
  async run({ path, view_range }, { folders, files, ask }) {
    const { absolute, shown } = await folders.open(path, "read", ask);
    if (IMAGE.test(extname(absolute))) throw new ToolError("This is an image. Use view_image.");
    const text = await readText(absolute, shown);
    if (text === "") {
      // A last line of 0 below a first of 1 stands for a range without lines.
      files.noteRead(absolute, text, { first: 1, last: 0, total: 0 });
      return "(the file is empty)";
    }
    // Without this, the newline at the end of "a, b" on two lines would count as a third, empty
    // line.
    const lines = text.replace(/\n$/, "").split(/\r?\n/);
    const [wantedFirst = 1, wantedLast = -1] = view_range ?? [];
    const first = Math.max(1, wantedFirst);
    if (first > lines.length) throw new ToolError(`The file has ${lines.length} lines.`);
    // For the range 10 to -1 in a file of 5000 lines this is the least of 5000, 2009 and 5000, so
    // 2009.
    const last = Math.min(wantedLast < 0 ? lines.length : wantedLast, first + MAX_LINES - 1, lines.length);
    const numbered: string[] = [];
    let size = 0;
    // The size is compared before a line is added, so the line that crosses the limit still comes
    // along.
    for (let line = first; line <= last && size < MAX_CHARACTERS; line++) {
      const text = lines[line - 1] ?? "";
      const shownText = text.length > LONGEST_LINE ? `${text.slice(0, LONGEST_LINE)}… (line cut)` : text;
      const entry = `${String(line).padStart(6)}\t${shownText}`;
      numbered.push(entry);
      size += entry.length;
    }
    // Counted from the lines really shown, since the limit of characters may end the loop before
    // `last`.
    const end = first + numbered.length - 1;
    files.noteRead(absolute, text, { first, last: end, total: lines.length });
    const rest = end < lines.length ? `\n(lines ${end + 1} to ${lines.length} not shown)` : "";
    return numbered.join("\n") + rest;
  },
});
