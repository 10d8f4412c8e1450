/** The files of a project that have something run without a question, all together. */
import { isTrustedRoot } from "../services/workspace/folderTrust.ts";
import { agreeTo } from "./agreedContent.ts";
import { enumerateHooks, hookText } from "./hooks/hooksFile.ts";
import { listProjectGrants, loadPermissionRules } from "./permissions/rules.ts";
import { listOnCreateTasks, listSavedTasks } from "./savedTasks.ts";

export const isTrustedFile = (path: string): boolean =>
  /(^|\/)\.(tarnwick|cursor)\/(hooks|permissions|tasks)\.json$/.test(path);

/** What lies there at the first look is what the user trusts with the folder. */
export async function lookAtTrustedFiles(root: string): Promise<void> {
  if (!root || !isTrustedRoot(root)) return;
  await Promise.all([enumerateHooks(true, root), loadPermissionRules({ root }), listOnCreateTasks(root)]);
}

/** The user has written them. */
export async function agreeToTrustedFiles(root: string): Promise<void> {
  const [hooks, grants, tasks] = await Promise.all([
    enumerateHooks(false, root),
    listProjectGrants(root),
    listSavedTasks(root),
  ]);
  agreeTo("hook", root, hooks.map(hookText));
  agreeTo("rule", root, grants);
  agreeTo(
    "task",
    root,
    tasks.map(({ command }) => command),
  );
}
