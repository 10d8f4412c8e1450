/*
 * Keeps one lasting toast per subject in step with the list the desktop shell reports. Each report
 * is the full list: what it no longer contains is dismissed, what is new is shown.
 */
import type { ShellNotice } from "../../lib/bridgeTypes.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { showToast } from "./notices.ts";

/** Shows what the shell tells, such as why a service can't start, until it is over. */
export function followShellNotices(): void {
  const bridge = getDesktopBridge();
  if (!bridge) return;
  const shown = new Map<string, { text: string; dismiss(): void }>();
  const show = (notices: readonly ShellNotice[]) => {
    for (const [subject, { text, dismiss }] of shown) {
      // A changed text counts as gone, so the old toast goes here and the loop below shows the new
      // one.
      if (notices.some((notice) => notice.subject === subject && notice.text === text)) continue;
      dismiss();
      shown.delete(subject);
    }
    for (const { subject, text, isError } of notices) {
      // Also holds for a toast the user dismissed, which therefore doesn't come back with the next
      // report.
      if (shown.has(subject)) continue;
      const dismiss = showToast({
        text,
        duration: 0,
        ...(isError && {
          kind: "error",
          action: { label: "Open Logs Folder", run: () => void bridge.openLogsFolder() },
        }),
      });
      shown.set(subject, { text, dismiss });
    }
  };
  // Subscribes before asking for the current list, so no change in between is missed.
  bridge.shellNotices.onChange(show);
  void bridge.shellNotices.list().then(show, () => {});
}
