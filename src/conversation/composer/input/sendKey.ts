import type { KeyboardEvent } from "react";
import { loadSettings } from "../../../services/settings/appSettings.ts";

/** Whether the key sends the text. Shift+Enter never does. */
export function isSendKey(event: KeyboardEvent): boolean {
  if (event.key !== "Enter" || event.shiftKey) return false;
  return event.metaKey || event.ctrlKey || !loadSettings().submitWithCmdEnter;
}
