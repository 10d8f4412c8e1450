/*
 * Switches Remote Control on or off by rewriting the stored settings, and returns the sentence
 * that the user gets to read. It opens no connection itself. The word typed after the command
 * decides what is saved, and the configured control-plane address decides which directions for the
 * phone are added.
 */
import { buildSettings } from "../../../lib/buildSettings.ts";
import { loadSettings, saveSettings } from "../../../services/settings/appSettings.ts";

/** Names of this computer that mean the phone itself on a phone. */
const OWN_NAME = /^https?:\/\/(?:localhost|127\.|\[::1\])/;

function wayForPhone(): string {
  const { controlPlaneBase, webAppBase } = buildSettings;
  if (OWN_NAME.test(controlPlaneBase))
    return `Your phone can't reach it yet: the control plane listens on this computer alone. How to give it an address that your phone reaches: ${webAppBase}/docs#phone`;
  return `On your phone, open ${controlPlaneBase}/phone, pick this computer and tap Pair this phone, then approve the code here. This session keeps running on this computer; you can read it, send follow-ups or stop it from the phone.`;
}

/** Lets the user's phone watch and steer this computer's agents. The link itself follows the settings. */
export function runRemoteControlSkill(args: string): string {
  const wish = args.trim().toLowerCase();
  const settings = loadSettings();
  // Comes before the Ghost Mode check, so switching off works in that mode too. Any word other
  // than "off", or none, means on.
  if (wish === "off") {
    // Clears `keepAwake` as well; otherwise the next start would take it over.
    saveSettings({ ...settings, remoteControl: false, keepAwake: false });
    return "Remote Control is off. Your phone can no longer see or steer this computer's agents.";
  }
  // Returns before anything is saved.
  if (settings.privacyMode === "ghost")
    return "Remote Control can't run in Ghost Mode, which keeps everything on this computer. Switch Ghost Mode off in Settings › Privacy first.";
  // Once chosen, staying awake holds for later calls without the word, until "off".
  const keepAwake = wish === "awake" || settings.keepAwake;
  saveSettings({ ...settings, remoteControl: true, keepAwake });
  const more = keepAwake
    ? "This computer will stay awake while Remote Control is on."
    : "Type /remote-control awake to keep this computer from sleeping.";
  return `Remote Control is on. ${wayForPhone()} ${more}`;
}
