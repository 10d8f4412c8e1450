/**
 * Every command runs in a process group of its own, so that ending it also ends what it started.
 * Groups are remembered until their last process is gone.
 */
const groups = new Set<number>();

function signalGroup(group: number, signal: NodeJS.Signals | 0): boolean {
  try {
    process.kill(-group, signal);
    return true;
  } catch {
    return false;
  }
}

export function trackGroup(group: number): void {
  for (const known of groups) if (!signalGroup(known, 0)) groups.delete(known);
  groups.add(group);
}

/** For commands whose background children are the user's own, such as an application that was opened. */
export function releaseGroup(group: number): void {
  groups.delete(group);
}

/** Asks politely and insists after a second. */
export function endGroup(group: number): void {
  if (!signalGroup(group, "SIGTERM")) {
    groups.delete(group);
    return;
  }
  setTimeout(() => {
    signalGroup(group, "SIGKILL");
    groups.delete(group);
  }, 1000).unref();
}

/** For the end of the service: there is no later. */
export function killAllGroups(): void {
  for (const group of groups) signalGroup(group, "SIGKILL");
  groups.clear();
}
