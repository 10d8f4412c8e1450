/** Which of its two faces the main window shows; it comes back with the one that it showed last. */
import { createLocalStore } from "../services/localStore.ts";

export type MainView = "agents" | "editor";

const store = createLocalStore<MainView>({
  key: "tarnwick.startInEditor",
  read: (stored) => (stored === "1" ? "editor" : "agents"),
  encode: (view) => (view === "editor" ? "1" : "0"),
  decode: (text) => text,
  followOtherWindows: false,
});

export const getMainView = store.get;
export const onMainViewChange = store.subscribe;

export function showMainView(view: MainView): void {
  if (store.get() !== view) store.set(view);
}
