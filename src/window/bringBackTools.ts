import type { PaneAddress } from "../lib/bridgeTypes.ts";
import { recordOf } from "../lib/isRecord.ts";
import { addressIn } from "../services/browser/index.ts";
import { getDesktopBridge } from "../services/desktopBridge.ts";
import { createLocalStore } from "../services/localStore.ts";
import { takeOverTerminals } from "../services/terminals.ts";
import {
  type DockState,
  getDockAddresses,
  getDockTerminals,
  onDockChange,
  restoreDock,
} from "../workbench/index.ts";
import { getEditorPanes, PREVIEW, setEditorPanes } from "./editorLayout/editorPanes.ts";
import {
  getTerminals,
  onTerminalsChange,
  restoreTerminals,
  type Terminals,
} from "./editorLayout/terminals.ts";

interface WindowTerminals {
  editor: Terminals;
  dock: DockState;
}
const now = (): WindowTerminals => ({ editor: getTerminals(), dock: getDockTerminals() });

const kept = createLocalStore<WindowTerminals>({
  key: "tarnwick.terminals",
  read(stored) {
    const { editor, dock } = recordOf(stored) as Partial<WindowTerminals>;
    return editor?.list && dock?.tabs ? { editor, dock } : now();
  },
  followOtherWindows: false,
});

function addressesNow(): PaneAddress[] {
  const preview = addressIn(PREVIEW) ?? getEditorPanes().preview?.url;
  return [...getDockAddresses(), ...(preview ? [{ pane: PREVIEW, url: preview }] : [])];
}

/**
 * Terminals stand where they stood: after a reload, or a crash of the page, with what ran in them; after quitting with
 * new shells. Pages in browser panes come back after a reload alone: one may have brought about the crash.
 */
export async function bringBackTools(): Promise<void> {
  const bridge = getDesktopBridge();
  if (!bridge) return;
  const [former, addresses] = await Promise.all([takeOverTerminals(), bridge.window.takeAddresses()]);
  let isBack = false;
  // Not "pagehide": what a page tells the shell from there on no longer arrives.
  window.addEventListener("beforeunload", () =>
    bridge.window.keepAddresses(isBack ? addressesNow() : addresses),
  );
  const { editor, dock } = kept.get();
  await Promise.all([restoreTerminals(former, editor), restoreDock(former, addresses, dock)]);
  const preview = addresses.find(({ pane }) => pane === PREVIEW);
  if (preview) setEditorPanes({ preview: { url: preview.url } });
  isBack = true;
  const keep = () => kept.set(now());
  onTerminalsChange(keep);
  onDockChange(keep);
}
