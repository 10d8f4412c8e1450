import type { HostWindow } from "./platform/types.ts";

export const MAX_RAPID_RECOVERIES = 3;
export const RAPID_WINDOW_MS = 60_000;

/** Loads the UI again after its process died, but not for ever when it keeps dying. */
export function wireCrashRecovery(
  window: HostWindow,
  options: { isQuitting: () => boolean; reload: () => void },
): void {
  let recoveries = 0;
  let lastRecovery = 0;
  window.on("page-gone", ({ reason, exitCode }) => {
    if (options.isQuitting() || reason === "clean-exit" || reason === "killed") return;
    const now = Date.now();
    if (now - lastRecovery > RAPID_WINDOW_MS) recoveries = 0;
    lastRecovery = now;
    recoveries += 1;
    console.error(
      `renderer gone (${reason}, exitCode ${exitCode}) — recovery ${recoveries}/${MAX_RAPID_RECOVERIES}`,
    );
    if (recoveries > MAX_RAPID_RECOVERIES) {
      console.error("renderer crashed repeatedly; not reloading again");
    } else if (!window.isDestroyed) {
      options.reload();
    }
  });
}
