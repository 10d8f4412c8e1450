/** The switch of each hook as the user sees it: on only where the hook would run. */

import { isTrustedRoot } from "../../services/workspace/folderTrust.ts";
import { isAgreed } from "../agreedContent.ts";
import { agreeToHook, type HookEntry, hookText, isHookOn, switchHook } from "./hooksFile.ts";

interface HookSwitch {
  isOn: boolean;
  /** Why it is off though the user hasn't switched it off. */
  note?: string;
  /** Something else has to be done first. */
  isFixed?: boolean;
}

export function hookSwitch(hook: HookEntry, root: string): HookSwitch {
  const isProjects = hook.source === "project";
  if (isProjects && !isTrustedRoot(root))
    return { isOn: false, isFixed: true, note: "off, since you haven't trusted this folder" };
  if (isProjects && !isAgreed("hook", root, hookText(hook)))
    return { isOn: false, note: "came after you trusted the folder, so it is off until you switch it on" };
  return { isOn: isHookOn(hook, root) };
}

export function turnHook(hook: HookEntry, on: boolean, root: string): void {
  if (on && hook.source === "project") agreeToHook(hook.event, hook.def, root);
  switchHook(hook, on, root);
}
