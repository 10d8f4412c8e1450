/*
 * Joins git's short status and a diff into one text, for the whole repository or one path. Both
 * commands run in the workspace root, one after the other, and a failure of either becomes a
 * ToolError.
 */
import { z } from "zod";
import { messageOf } from "../../../src/lib/messageOf.ts";
import { quietGit } from "../../workspace/quietGit.ts";
import { defineTool, ToolError } from "../tool.ts";

const MAX_CHARACTERS = 60_000;

export const readChangesTool = defineTool({
  name: "read_changes",
  access: "read",
  longest: MAX_CHARACTERS,
  isParallel: true,
  description:
    "Shows what changed in the git repository: the status and the diff of the working tree against the last commit, or against a branch or commit. New files are listed but not in the diff.",
  parameters: z.object({
    base: z.string().default("HEAD").describe("Branch or commit to compare with"),
    path: z.string().optional().describe("Only this file or folder"),
  }),
  // With `--merge-base` the diff starts where HEAD and the base parted, so later commits on the
  // base don't show up as changes.
  async run({ base, path }, { folders, ask, signal }) {
    // The base stands before the "--", where git would take a leading dash for an option.
    if (base.startsWith("-")) throw new ToolError("base must be a branch or commit.");
    const only = path ? ["--", (await folders.open(path, "read", ask)).absolute] : ["--"];
    const git = async (...args: string[]) => (await quietGit(folders.root, args)).toString();
    try {
      const status = await git("status", "--short", "--branch", ...only);
      // A repository may name programs of its own for showing differences.
      const diff = await git(
        "diff",
        "--no-ext-diff",
        "--no-textconv",
        "--no-color",
        "--merge-base",
        base,
        ...only,
      );
      return `${status}\n${diff || "(no differences)"}`;
    } catch (error) {
      // After an abort its own reason is thrown, not an error that looks like git's.
      signal.throwIfAborted();
      throw new ToolError(String((error as { stderr?: Buffer }).stderr ?? "").trim() || messageOf(error));
    }
  },
});
