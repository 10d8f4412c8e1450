/** Automations that an agent has written down in the folder. They start to work when the user adds them. */
import { z } from "zod";
import { listTree, readFiles } from "../../../services/orchestrator/index.ts";
import type { NewAutomation } from "./store.ts";

const FOLDER = ".tarnwick/automations";

const proposal = z.object({
  name: z.string().trim().min(1),
  prompt: z.string().trim().min(1),
  trigger: z.enum(["manual", "onSave", "schedule"]),
  schedule: z.string().optional(),
});

export async function listProposedAutomations(root: string): Promise<NewAutomation[]> {
  if (!root) return [];
  const entries = await listTree(FOLDER, root).catch(() => []);
  const paths = entries.map(({ path }) => path).filter((path) => path.endsWith(".json"));
  return (await readFiles(paths, root)).flatMap(({ content }) => {
    try {
      return { ...proposal.parse(JSON.parse(content)), root };
    } catch {
      return [];
    }
  });
}
