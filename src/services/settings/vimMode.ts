/** Whether the code editor takes Vim's keys. */
import { createLocalStore } from "../localStore.ts";

const vimMode = createLocalStore<boolean>({
  key: "tw.editor.vim",
  read: (stored) => stored === "1",
  encode: (on) => (on ? "1" : "0"),
  decode: (text) => text,
});

export const isVimMode = vimMode.get;
export const onVimModeChange = vimMode.subscribe;

/** Answers the new state. */
export function toggleVimMode(): boolean {
  vimMode.set((on) => !on);
  return vimMode.get();
}
