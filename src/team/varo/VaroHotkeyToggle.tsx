/*
 * A checkbox that turns the global shortcut for the assistant on or off. It keeps no state of its
 * own: both values come from the hotkey service, which a click changes and whose subscription then
 * redraws it.
 */
import { CheckField } from "../../app/controls/CheckField.tsx";
import { useStored } from "../../app/useStored.ts";
import { formatAccelerator } from "../../lib/keyNames.ts";
import { isDesktopApp } from "../../services/desktopBridge.ts";
import {
  getVaroHotkeyState,
  isVaroHotkeyOn,
  setVaroHotkey,
  subscribeVaroHotkey,
} from "../../services/varoHotkey.ts";

/**
 * Shown as long as the service has no accelerator to tell.
 */
const DEFAULT_KEYS = "CommandOrControl+Shift+Space";

export function VaroHotkeyToggle() {
  const state = useStored(subscribeVaroHotkey, getVaroHotkeyState);
  const isOn = useStored(subscribeVaroHotkey, isVaroHotkeyOn);
  // Comes after the hooks, because React needs the same ones to run in each render.
  if (!isDesktopApp()) return null;
  return (
    <CheckField checked={isOn} onChange={(on) => void setVaroHotkey(on)}>
      Ask VARO from anywhere with {formatAccelerator(state?.accelerator || DEFAULT_KEYS)}
      {isOn && state && !state.active && (
        <span className="varo-warning"> — another app is using this shortcut</span>
      )}
    </CheckField>
  );
}
