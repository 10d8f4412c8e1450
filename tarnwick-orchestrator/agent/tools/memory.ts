/*
 * Offers the memory store as one tool with six commands, and as a second tool that only views. The
 * arguments form one flat object of mostly optional fields, so `run` checks for each command what
 * it needs. Every call to the store gets the workspace root besides the paths.
 */
import { z } from "zod";
import { MEMORY_BASE } from "../../memory/memoryStore.ts";
import { RequestError } from "../../requestError.ts";
import { replaceText } from "../textEdit.ts";
import { defineTool, type Tool, type ToolContext, ToolError } from "../tool.ts";

const parameters = z.object({
  command: z.enum(["view", "create", "str_replace", "insert", "delete", "rename"]).default("view"),
  path: z
    .string()
    .optional()
    .describe(`For example ${MEMORY_BASE}/session/plan.md; without it, view lists all`),
  file_text: z.string().optional().describe("create: the whole text"),
  old_str: z.string().optional().describe("str_replace: the text to replace"),
  new_str: z.string().optional().describe("str_replace: the new text"),
  insert_line: z
    .int()
    .min(0)
    .optional()
    .describe("insert: the line after which the text goes, 0 for the top"),
  insert_text: z.string().optional(),
  old_path: z.string().optional().describe("rename: the present path"),
  new_path: z.string().optional().describe("rename: the new path"),
});

type Arguments = z.output<typeof parameters>;

/**
 * Turns a missing argument into an error the model can act on, such as "create needs file_text."
 * Only undefined counts as missing, so an empty `file_text` goes on to the store.
 */
const need = (args: Arguments, name: Exclude<keyof Arguments, "insert_line" | "command">): string => {
  const value = args[name];
  if (value === undefined) throw new ToolError(`${args.command} needs ${name}.`);
  return value;
};

async function run(args: Arguments, { memory, folders: { root } }: ToolContext): Promise<string> {
  if (args.command === "rename") {
    await memory.rename(need(args, "old_path"), need(args, "new_path"), root);
    return "Renamed.";
  }
  // A path without an ending such as ".md" is taken for a folder, and the answer is then the list
  // of all notes, not just of those below it.
  if (args.command === "view" && (!args.path || !/\.\w+$/.test(args.path))) {
    const files = await memory.list(root);
    return files.map((file) => file.path).join("\n") || "There are no notes yet.";
  }
  const path = need(args, "path");
  switch (args.command) {
    case "view":
      // A note that doesn't exist is an ordinary answer to view; other errors go on to the caller.
      return memory.read(path, root).catch((error: unknown) => {
        if (error instanceof RequestError && error.status === 404) return "There are no notes there yet.";
        throw error;
      });
    case "create":
      await memory.write(path, root, need(args, "file_text"));
      return "Saved.";
    case "str_replace":
      await memory.change(path, root, (text) => {
        const edit = replaceText(text, need(args, "old_str"), args.new_str ?? "", false);
        // The reasons speak of `old_text`, as edit_file calls it, so the name is changed to the
        // one this tool's model knows.
        if (!edit.ok) throw new ToolError(edit.reason.replaceAll("old_text", "old_str"));
        return edit.text;
      });
      return "Saved.";
    case "insert":
      await memory.change(path, root, (text) => {
        const lines = text.split("\n");
        // The number of lines before the text is also the index that splice takes: with lines a
        // and b, 1 gives a, the text, b. One newline at the text's end is dropped because join
        // puts one between lines.
        lines.splice(args.insert_line ?? lines.length, 0, need(args, "insert_text").replace(/\n$/, ""));
        return lines.join("\n");
      });
      return "Saved.";
    case "delete":
      await memory.remove(path, root);
      return "Deleted.";
  }
}

const NOTES = `Keeps notes that outlast this conversation: ${MEMORY_BASE}/user/… about the user, in every workspace; ${MEMORY_BASE}/session/… about the current work here; ${MEMORY_BASE}/repo/memories.md about the project, one "- " line a note.`;

export const memoryTool = defineTool({
  name: "memory",
  access: "write",
  description: NOTES,
  parameters,
  run,
});

/** For agents that may only look. It is described alike, since the description outlasts a change of mode. */
export const readMemoryTool: Tool = {
  ...memoryTool,
  access: "read",
  // Refuses the other five commands before they reach the shared `run`; a missing command counts
  // as view.
  async run(args, context) {
    if ((args.command ?? "view") !== "view") throw new ToolError("You can only view notes now.");
    return memoryTool.run(args, context);
  },
};
