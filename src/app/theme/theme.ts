/** Which palette the window wears: one of the built-in ones, the system's preference, or an imported theme. */
import { contrast, mixColors } from "../../lib/color.ts";
import { createLocalStore } from "../../services/localStore.ts";
import { type CustomTheme, listCustomThemes } from "../../services/themes/customThemes.ts";
import { normalizeHex6 } from "../../services/themes/themeColors.ts";

const BUILT_IN = ["light", "dark", "grey", "system"] as const;
export type ThemeChoice = (typeof BUILT_IN)[number] | `custom:${string}`;
export type ThemeBase = "light" | "dark" | "grey";

const choiceStore = createLocalStore<string | null>({
  key: "tarnwick.theme",
  read: (stored) => stored as string | null,
  encode: (value) => value,
  decode: (text) => text,
});

let currentBase: ThemeBase = "dark";
let customInForce: CustomTheme | undefined;
const listeners = new Set<(base: ThemeBase) => void>();

export const currentThemeBase = (): ThemeBase => currentBase;

/** The stored choice; "system" when there is none, or when its theme was deleted. */
export function getStoredTheme(): ThemeChoice {
  const stored = choiceStore.get() as ThemeChoice | null;
  const known =
    stored !== null && ((BUILT_IN as readonly string[]).includes(stored) || customThemeFor(stored));
  return known ? stored : "system";
}

export const onThemeChoiceChange = (listener: () => void): (() => void) => choiceStore.subscribe(listener);
export const setTheme = (choice: ThemeChoice): void => choiceStore.set(choice);

/** Called once in every window, before it draws. */
export function initTheme(): void {
  applyThemeChoice(getStoredTheme());
  // Fires for `setTheme`, and for a choice made in another window.
  choiceStore.subscribe(() => applyThemeChoice(getStoredTheme()));
  lightPreference()?.addEventListener("change", () => {
    if (getStoredTheme() === "system") applyThemeChoice("system");
  });
}

/** Called after every change of the palette, also between two themes of one base. */
export function onThemeChange(listener: (base: ThemeBase) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Name of the code editor's theme that fits. */
export function editorThemeName(base: ThemeBase = currentBase): string {
  if (customInForce && base === currentBase) return `tw-${customInForce.id}`;
  return base === "light" ? "vs" : "vs-dark";
}

function applyThemeChoice(choice: ThemeChoice): void {
  customInForce = customThemeFor(choice);
  currentBase =
    customInForce?.base ??
    (choice === "light" || choice === "dark" || choice === "grey" ? choice : systemBase());
  writeCustomThemeStyle(customInForce);
  document.documentElement.dataset.theme = currentBase;
  for (const listener of [...listeners]) listener(currentBase);
}

function customThemeFor(choice: ThemeChoice): CustomTheme | undefined {
  if (!choice.startsWith("custom:")) return undefined;
  return listCustomThemes().find(({ id }) => choice === `custom:${id}`);
}

const lightPreference = (): MediaQueryList | undefined =>
  window.matchMedia?.("(prefers-color-scheme: light)");
const systemBase = (): ThemeBase => (lightPreference()?.matches ? "light" : "dark");

const LEAST_CONTRAST = 3;
const LEAST_FOR_SIGNALS = 4.5;

/** `color` may let a part of the ground through. */
function seenOn(back: string, color: string): string {
  const [, alpha = "ff"] = /^#.{6}(..)$/.exec(color) ?? [];
  return mixColors(back, `#${normalizeHex6(color)}`, Number.parseInt(alpha, 16) / 255);
}

/** Some light themes have a dark side bar, with a text of its own that the panels here don't have. */
function withReadablePanels(vars: CustomTheme["vars"]): CustomTheme["vars"] {
  const [back, text] = ["--bg", "--text"].map((name) => normalizeHex6(vars[name]));
  if (!back || !text) return vars;
  const isReadable = (color: string) => contrast(seenOn(`#${back}`, color), `#${text}`) >= LEAST_CONTRAST;
  if (!isReadable(`#${back}`)) return vars;
  return Object.fromEntries(
    Object.entries(vars).map(([name, color]) =>
      name.startsWith("--panel") && !isReadable(color) ? [name, `#${back}`] : [name, color],
    ),
  );
}

/** Many themes name no colour for explanations, and the one for line numbers that stands in is hardly there. */
function withReadableMuted(vars: CustomTheme["vars"]): CustomTheme["vars"] {
  const [back, text, muted] = ["--bg", "--text", "--muted"].map((name) => normalizeHex6(vars[name]));
  if (!back || !text || !muted) return vars;
  if (contrast(seenOn(`#${back}`, vars["--muted"] ?? ""), `#${back}`) >= LEAST_CONTRAST) return vars;
  const softer = mixColors(`#${text}`, `#${back}`, 0.35);
  const isReadable = contrast(softer, `#${back}`) >= LEAST_CONTRAST;
  return { ...vars, "--muted": isReadable ? softer : `#${text}` };
}

const SIGNALS = ["--fail", "--warn", "--ok"];

/** Colours of errors and the like are made for a line under the code; here, whole sentences are written in them. */
function withReadableSignals(vars: CustomTheme["vars"]): CustomTheme["vars"] {
  const [back, text] = ["--bg", "--text"].map((name) => normalizeHex6(vars[name]));
  if (!back || !text) return vars;
  const lifted = (color: string) =>
    [0, 0.2, 0.4, 0.6, 0.8]
      .map((share) => mixColors(seenOn(`#${back}`, color), `#${text}`, share))
      .find((mixed) => contrast(mixed, `#${back}`) >= LEAST_FOR_SIGNALS) ?? `#${text}`;
  return Object.fromEntries(
    Object.entries(vars).map(([name, color]) => [name, SIGNALS.includes(name) ? lifted(color) : color]),
  );
}

const STYLE_ID = "tw-custom-theme";

/** Stands after the style sheet, so that its values win over every palette. */
function writeCustomThemeStyle(theme: CustomTheme | undefined): void {
  document.getElementById(STYLE_ID)?.remove();
  if (!theme) return;
  const style = document.createElement("style");
  style.id = STYLE_ID;
  const vars = withReadableSignals(withReadableMuted(withReadablePanels(theme.vars)));
  const lines = Object.entries(vars).map(([name, value]) => `  ${name}: ${value};`);
  style.textContent = `:root[data-theme] {\n${lines.join("\n")}\n}`;
  document.head.append(style);
}
