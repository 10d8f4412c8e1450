/** What the user should know for as long as it is so, whatever page is shown. */
import type { ShellNotice } from "../src/lib/bridgeTypes.ts";
import { emit, handle } from "./bridge.ts";
import type { HostWindow, Platform } from "./platform/types.ts";

export interface ShellNotices {
  /** `text` null: it is over. */
  tell(subject: string, text: string | null, isError?: boolean): void;
}

export function createShellNotices({ ipc }: Platform, getWindow: () => HostWindow | null): ShellNotices {
  let notices: readonly ShellNotice[] = [];
  handle(ipc, "shell-notices:list", () => [...notices]);
  return {
    tell(subject, text, isError = true) {
      const known = notices.find((notice) => notice.subject === subject);
      if ((known?.text ?? null) === text) return;
      const others = notices.filter((notice) => notice.subject !== subject);
      notices = text === null ? others : [...others, { subject, text, isError }];
      emit(getWindow()?.page, "shell-notices:change", [...notices]);
    },
  };
}
