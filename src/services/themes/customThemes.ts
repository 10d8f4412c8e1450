/** Colour themes that the user imported, in the order in which they were saved. */
import { createLocalStore } from "../localStore.ts";

export interface EditorTokenRule {
  /** Scope that it colours; "" is the editor's default. */
  token: string;
  /** Six lower-case hex digits. */
  foreground?: string;
  fontStyle?: string;
}

export interface CustomTheme {
  /** Slug of the name; saving a theme replaces one of the same id. */
  id: string;
  name: string;
  base: "light" | "dark";
  /** Palette variables that the theme sets; the others stay those of its base. */
  vars: Record<string, string>;
  rules: EditorTokenRule[];
  /** Colours by key, handed to the code editor as they are. */
  colors: Record<string, string>;
}

const store = createLocalStore<CustomTheme[]>({
  key: "tarnwick.themes",
  read: (stored) => (Array.isArray(stored) ? (stored as CustomTheme[]) : []),
});

export const listCustomThemes = (): readonly CustomTheme[] => store.get();
export const onCustomThemesChange = (listener: () => void): (() => void) => store.subscribe(listener);

export function saveCustomTheme(theme: CustomTheme): readonly CustomTheme[] {
  store.set((themes) => [...themes.filter(({ id }) => id !== theme.id), theme]);
  return store.get();
}

/** Leaves the choice alone: whoever deletes the theme in force chooses another one. */
export function deleteCustomTheme(id: string): readonly CustomTheme[] {
  store.set((themes) => themes.filter((theme) => theme.id !== id));
  return store.get();
}
