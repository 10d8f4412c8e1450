import path from "node:path";
import { projectOf } from "../../src/lib/agentWorktrees.ts";
import { PERMISSIONS_FILE, withAllowRules } from "../../src/lib/permissionsFile.ts";
import { changeText } from "../workspace/files.ts";

/** Keeps commands that the user always allows with the project. */
export const allowInProject = (root: string, rules: readonly string[]): Promise<void> =>
  changeText(path.join(projectOf(root), PERMISSIONS_FILE), PERMISSIONS_FILE, (text) =>
    withAllowRules(text, rules),
  );
