/** The one folder, or `github://` root, that calls use when they name no other. "" when nothing is open. */
let activeRoot = "";
const listeners = new Set<(root: string) => void>();

export function getWorkspaceRoot(): string {
  return activeRoot;
}

export function setWorkspaceRoot(root: string | null): void {
  const next = root ?? "";
  if (next === activeRoot) return;
  activeRoot = next;
  for (const listener of [...listeners]) {
    try {
      listener(next);
    } catch {
      // The root has changed, whatever a listener makes of it.
    }
  }
}

/** Called after each real change, also with "" when the last folder was closed. */
export function onWorkspaceRootChanged(listener: (root: string) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
