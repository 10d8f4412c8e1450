import type { HostWindow } from "./platform/types.ts";

export const MAX_RAPID_RECOVERIES = 3;
export const RAPID_WINDOW_MS = 60_000;

/** Counts crashes; answers whether what crashed may come back, which it may not for ever when it keeps dying. */
export function createCrashLimit(name: string): (reason: string) => boolean {
  let recoveries = 0;
  let lastRecovery = 0;
  return (reason) => {
    const now = Date.now();
    if (now - lastRecovery > RAPID_WINDOW_MS) recoveries = 0;
    lastRecovery = now;
    recoveries += 1;
    console.error(`${name} gone (${reason}) — recovery ${recoveries}/${MAX_RAPID_RECOVERIES}`);
    return recoveries <= MAX_RAPID_RECOVERIES;
  };
}

/** Loads the UI again after its process died. */
export function wireCrashRecovery(
  window: HostWindow,
  options: { isQuitting: () => boolean; reload: () => void },
): void {
  const mayComeBack = createCrashLimit("renderer");
  window.on("page-gone", ({ reason, exitCode }) => {
    if (options.isQuitting() || reason === "clean-exit") return;
    if (!mayComeBack(`${reason}, exitCode ${exitCode}`)) {
      console.error("renderer crashed repeatedly; not reloading again");
    } else if (!window.isDestroyed) {
      options.reload();
    }
  });
}
