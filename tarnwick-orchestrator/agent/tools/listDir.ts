/*
 * Lists one folder as text with a name on each line, in the order `listFolder` gives, and cuts
 * long lists.
 */
import { z } from "zod";
import { listFolder } from "../../workspace/files.ts";
import { defineTool } from "../tool.ts";

const MAX_ENTRIES = 500;

export const listDirTool = defineTool({
  name: "list_dir",
  access: "read",
  isParallel: true,
  description: "Lists a folder; folders end in a slash.",
  parameters: z.object({ path: z.string().default(".").describe("Path relative to the workspace folder") }),
  async run({ path }, { folders, ask }) {
    const { absolute, shown } = await folders.open(path, "read", ask);
    const entries = await listFolder(absolute, shown);
    const names = entries
      .slice(0, MAX_ENTRIES)
      .map((entry) => (entry.is_dir ? `${entry.name}/` : entry.name));
    // With 620 entries, 500 names are followed by "(120 more)"; a folder of exactly 500 gets no
    // such line.
    if (entries.length > MAX_ENTRIES) names.push(`(${entries.length - MAX_ENTRIES} more)`);
    return names.join("\n") || "(empty)";
  },
});
