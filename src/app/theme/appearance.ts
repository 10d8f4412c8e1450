/** Accent, motion, transparency and type: settings that go over every palette. */
import { type AppSettings, loadSettings, onSettingsChange } from "../../services/settings/appSettings.ts";

/** Lightness of filled buttons, in percent. */
const STRONG = 49;
/** Black and white can be read equally well on it. */
const MIDDLE_LUMINANCE = 0.18;

function applyAppearance(settings: Readonly<AppSettings> = loadSettings()): void {
  const hue = ((Math.round(settings.accentHue) % 360) + 360) % 360;
  const intensity = Math.min(100, Math.max(0, settings.accentIntensity));
  const root = document.documentElement.style;
  root.setProperty("--accent", `hsl(${hue} ${intensity}% 57%)`);
  root.setProperty("--accent-strong", `hsl(${hue} ${intensity}% ${STRONG}%)`);
  root.setProperty("--accent-soft", `hsla(${hue}, ${intensity}%, 57%, 0.14)`);
  root.setProperty("--on-accent", luminance(hue, intensity, STRONG) < MIDDLE_LUMINANCE ? "#fff" : "#000");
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

/** How bright a colour looks, from 0 to 1, as WCAG defines it. */
function luminance(hue: number, saturation: number, lightness: number): number {
  const light = lightness / 100;
  const spread = (saturation / 100) * Math.min(light, 1 - light);
  const channel = (offset: number) => {
    const place = (offset + hue / 30) % 12;
    const value = light - spread * Math.max(-1, Math.min(place - 3, 9 - place, 1));
    return value <= 0.03928 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  };
  return 0.2126 * channel(0) + 0.7152 * channel(8) + 0.0722 * channel(4);
}

/** Applies the stored settings, and every later change of them. */
export function followAppearance(): void {
  applyAppearance();
  onSettingsChange(applyAppearance);
}
