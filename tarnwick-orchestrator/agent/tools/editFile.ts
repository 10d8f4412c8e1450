/*
 * Replaces a passage of one file. The place is opened for writing first; then the text is read,
 * edited and handed to `changeFile` within one `aloneWith` call for that path.
 */
import { z } from "zod";
import { aloneWith, readText } from "../../workspace/files.ts";
import { replaceText } from "../textEdit.ts";
import { defineTool, ToolError } from "../tool.ts";
import { changeFile } from "./changeFile.ts";

export const editFileTool = defineTool({
  name: "edit_file",
  access: "write",
  description:
    "Replaces a passage of a file. old_text must be copied from the file, without the line numbers, with enough lines around the change to name one place.",
  parameters: z.object({
    path: z.string().describe("Path relative to the workspace folder"),
    old_text: z.string(),
    new_text: z.string(),
    replace_all: z.boolean().default(false).describe("Replace every occurrence"),
  }),
  async run({ path, old_text, new_text, replace_all }, context) {
    const place = await context.folders.open(path, "write", context.ask, {
      before: old_text,
      after: new_text,
    });
    // Reading belongs inside as well: of two edits at the same moment, the second must start from
    // the text the first has written, or it would write over that change.
    return aloneWith(place.absolute, async () => {
      const before = await readText(place.absolute, place.shown);
      const edit = replaceText(before, old_text, new_text, replace_all);
      // Thrown before `changeFile`, so a passage that can't be replaced leaves the file as it was.
      if (!edit.ok) throw new ToolError(edit.reason);
      const done =
        edit.count === 1 ? `Edited ${place.shown}.` : `Replaced ${edit.count} places in ${place.shown}.`;
      await changeFile(place, before, edit.text, done, context);
      context.files.noteEdited(place.absolute, before, edit.text);
      return done;
    });
  },
});
