/** The shortcut that calls up VARO's small window from any application. */
import { createListeners } from "../lib/listeners.ts";
import { getDesktopBridge } from "./desktopBridge.ts";
import { createLocalStore } from "./localStore.ts";
import { isModuleVisible, onModulesChange } from "./modules/index.ts";

export interface VaroHotkeyState {
  accelerator: string;
  /** False also when another application holds the shortcut. */
  active: boolean;
}

const isOn = createLocalStore<boolean>({
  key: "tarnwick.varo.hotkey",
  read: (stored) => stored !== "0",
  encode: (on) => (on ? "1" : "0"),
  decode: (text) => text,
});
export const isVaroHotkeyOn = isOn.get;

let state: VaroHotkeyState | null = null;
const listeners = createListeners();
/** Null until the shell has answered, and when it couldn't. */
export const getVaroHotkeyState = () => state;
export const subscribeVaroHotkey = listeners.add;

export async function applyVaroHotkey(): Promise<VaroHotkeyState | null> {
  const overlay = getDesktopBridge()?.varoOverlay;
  if (!overlay) return null;
  state = await overlay.setEnabled(isOn.get() && isModuleVisible("varo")).catch(() => null);
  listeners.notify();
  return state;
}

export function setVaroHotkey(on: boolean): Promise<VaroHotkeyState | null> {
  isOn.set(on);
  return applyVaroHotkey();
}

/** Keeps the shortcut as long as the module is there. Answers the function that ends this. */
export function followVaroModule(): () => void {
  let wasVisible: boolean | null = null;
  const follow = () => {
    const isVisible = isModuleVisible("varo");
    if (isVisible === wasVisible) return;
    wasVisible = isVisible;
    void applyVaroHotkey();
  };
  follow();
  return onModulesChange(follow);
}
