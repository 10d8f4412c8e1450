/*
 * Writes a whole file for the agent, but replaces an existing one only if the agent knows its
 * present text. The path is opened for writing first, then the text on disk is compared with what
 * context.files has noted, and changeFile makes the change.
 */
import { z } from "zod";
import { aloneWith, readTextIfThere } from "../../workspace/files.ts";
import { defineTool, ToolError } from "../tool.ts";
import { changeFile } from "./changeFile.ts";

export const writeFileTool = defineTool({
  name: "write_file",
  access: "write",
  description:
    "Creates a file, with its folders, or replaces a whole file that you have read. Use edit_file for changes within a file.",
  parameters: z.object({
    path: z.string().describe("Path relative to the workspace folder"),
    content: z.string(),
  }),
  async run({ path, content }, context) {
    const place = await context.folders.open(path, "write", context.ask, { text: content });
    // Reading, comparing and writing share one callback, so the text compared is the text
    // replaced.
    return aloneWith(place.absolute, async () => {
      const before = await readTextIfThere(place.absolute, place.shown);
      // Only null means that there is no file; an empty one is still checked.
      const state = before === null ? "current" : context.files.state(place.absolute, before);
      if (state === "unknown") {
        throw new ToolError(
          "This file exists and you haven't read all of it. Read it first, or change passages with edit_file.",
        );
      }
      if (state === "changed") {
        throw new ToolError("The file was changed after you read it. Read it again and keep those changes.");
      }
      const done = before === null ? `Created ${place.shown}.` : `Replaced ${place.shown}.`;
      await changeFile(place, before, content, done, context);
      // Noted last, so a change that throws isn't recorded as written.
      context.files.noteWritten(place.absolute, content);
      return done;
    });
  },
});
