/** Accent, motion, transparency and type: settings that go over every palette. */
import { type AppSettings, loadSettings, onSettingsChange } from "../../services/settings/appSettings.ts";

export function applyAppearance(settings: Readonly<AppSettings> = loadSettings()): void {
  const hue = ((Math.round(settings.accentHue) % 360) + 360) % 360;
  const intensity = Math.min(100, Math.max(0, settings.accentIntensity));
  const root = document.documentElement.style;
  root.setProperty("--accent", `hsl(${hue} ${intensity}% 57%)`);
  root.setProperty("--accent-strong", `hsl(${hue} ${intensity}% 49%)`);
  root.setProperty("--accent-soft", `hsla(${hue}, ${intensity}%, 57%, 0.14)`);
  root.setProperty("--ui-size", `${settings.uiFontSize}px`);

  const { classList, style } = document.body;
  classList.toggle("setx-reduce-transparency", settings.reduceTransparency);
  classList.toggle("setx-reduce-motion", settings.reduceMotion === "on");
  classList.toggle("setx-motion-ok", settings.reduceMotion === "off");
  classList.toggle("setx-no-smoothing", !settings.fontSmoothing);
  classList.toggle("setx-plain-diffs", !settings.themedDiffBackgrounds);
  style.fontSize = `${settings.uiFontSize}px`;
  style.fontFamily = settings.uiFontFamily.trim();
}

/** Applies the stored settings, and every later change of them. */
export function followAppearance(): void {
  applyAppearance();
  onSettingsChange(applyAppearance);
}
