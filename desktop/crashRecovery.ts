import type { HostWindow, Platform } from "./platform/types.ts";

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

interface Recovery {
  isQuitting(): boolean;
  reload(): void;
  quit(): void;
}

/** Loads the UI again after its process died. When that happens again and again, the user decides. */
export function wireCrashRecovery({ dialogs }: Platform, window: HostWindow, options: Recovery): void {
  const mayComeBack = createCrashLimit("renderer");
  window.on("page-gone", ({ reason, exitCode }) => {
    if (options.isQuitting() || reason === "clean-exit") return;
    const reload = () => {
      if (!window.isDestroyed && !options.isQuitting()) options.reload();
    };
    if (mayComeBack(`${reason}, exitCode ${exitCode}`)) return reload();
    console.error("renderer crashed repeatedly; not reloading again");
    // The window itself can show nothing any more, so the question has one of its own.
    dialogs
      .message(null, {
        title: "Tarnwick",
        message: "The window keeps crashing",
        detail:
          "Agents at work go on, and what was written is kept. If it crashes again at once, the computer may be short of memory: close other programs, then start Tarnwick anew.",
        buttons: ["Open Again", "Quit Tarnwick"],
        kind: "error",
      })
      .then(
        (pressed) => (pressed === 1 ? options.quit() : reload()),
        (error: unknown) => console.error("The question about it can't be shown:", error),
      );
  });
}
