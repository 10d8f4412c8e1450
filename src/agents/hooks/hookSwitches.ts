/** The switch of each hook as the user sees it: on only where the hook would run. */

import { letProgramsStart } from "../../app/folderTrust/askForTrust.tsx";
import { isTrustedRoot } from "../../services/workspace/folderTrust.ts";
import { isAgreed, isBranchHeld } from "../agreedContent.ts";
import { isCustomizationEnabled, setCustomizationEnabled } from "../customizations.ts";
import { agreeToHook, type HookEntry, hookText, isUsersGuard } from "./hooksFile.ts";

interface HookSwitch {
  isOn: boolean;
  /** Why it is off though the user hasn't switched it off. */
  note?: string;
  /** Something else has to be done first. */
  isFixed?: boolean;
}

const scopeOf = ({ source }: HookEntry, root: string) => (source === "project" ? root : undefined);

export function hookSwitch(hook: HookEntry, root: string): HookSwitch {
  const scope = scopeOf(hook, root);
  if (scope !== undefined && !isTrustedRoot(scope))
    return { isOn: false, isFixed: true, note: "off, since you haven't trusted this folder" };
  if (scope !== undefined && !isAgreed("hook", scope, hookText(hook)))
    return { isOn: false, note: "came after you trusted the folder, so it is off until you switch it on" };
  if (isBranchHeld(root) && !isUsersGuard(hook))
    return { isOn: false, note: "off, since this branch holds commits from outside the project" };
  return { isOn: isCustomizationEnabled({ kind: "hook", id: hook.id }, scope) };
}

export function turnHook(hook: HookEntry, on: boolean, root: string): void {
  const scope = scopeOf(hook, root);
  if (on && isBranchHeld(root)) void letProgramsStart(root);
  if (on && scope !== undefined) agreeToHook(hook.event, hook.def, root);
  setCustomizationEnabled({ kind: "hook", id: hook.id }, on, scope);
}
