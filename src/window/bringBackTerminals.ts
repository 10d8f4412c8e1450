/*
 * Restores the terminals of the editor and the dock from what was stored, then stores their layout
 * again on each change. Nothing happens where terminals are unavailable.
 */
import { recordOf } from "../lib/isRecord.ts";
import { createLocalStore } from "../services/localStore.ts";
import { isPtyAvailable, takeOverTerminals } from "../services/terminals.ts";
import { type DockState, getDockTerminals, onDockChange, restoreDockTerminals } from "../workbench/index.ts";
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
    // A record lacking either part is dropped whole in favour of the present state.
    return editor?.list && dock?.tabs ? { editor, dock } : now();
  },
  followOtherWindows: false,
});

/**
 * Terminals stand where they stood: after a reload, or a crash of the page, with what ran in them; after quitting with
 * new shells.
 */
export async function bringBackTerminals(): Promise<void> {
  if (!isPtyAvailable()) return;
  const former = await takeOverTerminals();
  const { editor, dock } = kept.get();
  await Promise.all([restoreTerminals(former, editor), restoreDockTerminals(former, dock)]);
  // Subscribed only after both restores are done, so that a half-restored layout does not
  // overwrite the stored one.
  const keep = () => kept.set(now());
  onTerminalsChange(keep);
  onDockChange(keep);
}
