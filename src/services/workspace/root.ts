import { createListeners } from "../../lib/listeners.ts";

/** The one folder, or `github://` root, that calls use when they name no other. "" when nothing is open. */
let activeRoot = "";
const listeners = createListeners<string>();

export const getWorkspaceRoot = (): string => activeRoot;

export function setWorkspaceRoot(root: string | null): void {
  const next = root ?? "";
  if (next === activeRoot) return;
  activeRoot = next;
  listeners.notify(next);
}

/** Called after each real change, also with "" when the last folder was closed. */
export const onWorkspaceRootChanged = (listener: (root: string) => void): (() => void) =>
  listeners.add(listener);
