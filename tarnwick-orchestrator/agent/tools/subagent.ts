/*
 * Gives a task to another agent through `delegate` and returns what that gives. Without a name the
 * task goes to "explore".
 */
import { z } from "zod";
import { defineTool } from "../tool.ts";

export const subagentTool = defineTool({
  name: "subagent",
  access: "read",
  hasOwnView: true,
  isParallel: true,
  description:
    "Hands a self-contained task to another agent and gives its report. It knows nothing of this conversation, so say everything it needs. Several calls in one answer run side by side; don't let two change the same files.",
  parameters: z.object({
    subagent: z
      .string()
      .default("explore")
      .describe('One of the agents listed in your instructions, such as "explore"'),
    description: z.string().describe("The task in a few words, for the user"),
    prompt: z.string().min(1).describe("The whole task, and what the report should tell"),
  }),
  // The arguments are all that is handed over here, so what the other agent must know has to stand
  // in `prompt`.
  run: (task, { delegate }) => delegate(task),
});
