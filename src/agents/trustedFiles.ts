/** The files of a project that have something run without a question, all together. */
import { isTrustedRoot } from "../services/workspace/folderTrust.ts";
import { agreeToWritten } from "./agreedContent.ts";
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

/** The user has written what is new in this one of them. */
export async function agreeToTrustedFile(path: string, root: string): Promise<void> {
  if (path.endsWith("/hooks.json"))
    agreeToWritten("hook", root, (await enumerateHooks(false, root)).map(hookText));
  else if (path.endsWith("/permissions.json"))
    agreeToWritten("permission", root, await listProjectGrants(root));
  else
    agreeToWritten(
      "task",
      root,
      (await listSavedTasks(root)).map(({ command }) => command),
    );
}
