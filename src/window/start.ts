/** What every window does before it draws anything. */
import { dropLostCarets } from "../app/lostCaret.ts";
import { keepFocus } from "../app/lostFocus.ts";
import { followAppearance } from "../app/theme/appearance.ts";
import { initTheme } from "../app/theme/theme.ts";
import { initZoom } from "../app/theme/zoom.ts";
import { undoInField, undoRunsOfTyping } from "../app/undoInField.ts";
import { claimAccount, syncModelAuth } from "../services/account.ts";
import { installHostChooser, installPromptBridge } from "../services/desktopDialogs.ts";
import { tellEndedSignIns } from "../services/endedSignIns.ts";

/**
 * Runs its steps in order and returns without waiting for the last one, whose result is dropped
 * with void. The chooser's code is imported inside the callback, so it isn't loaded at the start
 * but when the host chooser is first called for.
 */
export function startPage(): void {
  initTheme();
  followAppearance();
  initZoom();
  dropLostCarets();
  keepFocus();
  undoInField();
  undoRunsOfTyping();
  installPromptBridge();
  installHostChooser(async () => (await import("../app/hostFolders/chooseOnHost.tsx")).chooseOnHost());
  claimAccount();
  syncModelAuth();
  void tellEndedSignIns();
}
